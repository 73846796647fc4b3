import { commonTable, GOES_MS } from '#pages/kit/system'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { findPane } from '#pages/model/records'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { messageOf, withDeadline } from '#shared/base'
import { harnessOf, START_QUESTION, type StartStage } from '#shared/programs/harness'
import {
  type Delivered,
  emptyTyped,
  feedTyped,
  followedBy,
  isBareKey,
  type LeftInput,
  type TypedState,
  typedPreview,
  wakesPane,
} from '#shared/programs/terminals'
import type { PaneCore, PaneView, Refused } from './core.ts'
import { wrapPaste } from './paste.ts'
import { ask, dimLine, PROGRAM_GONE } from './process.ts'
import { inputDrops } from './registries.ts'
import { wholeDraft } from './shortened.ts'

const WAKE_LINE = dimLine('панель проснулась')
const RESTART_LINE = dimLine('перезапуск')
const AGENT_ENDED = 'программа завершилась, а её оболочка выполнила бы текст как команды'
const ONLY_SHORT = 'вставленного текста на экране не было целиком: вставьте его ещё раз'
const NO_AGENT = 'в панели больше нет агента, а терминал выполнил бы текст как команды'

/** A question that opens while the user types gets his keys only after a pause: he was not answering it. */
const PAUSE_MS = 700
const CTRL_C = '\x03'
const CURSOR_LEFT = '\x1b[D'

/** A line sent so long ago comes back as a draft: he who sent it may not expect it any more. */
const SENT_MS = 60_000

/** The program that is about to end draws this soon. */
const DRAWN_MS = 1000

/** What no program has got yet, of panes without a view here. Another window may have one, or get it. */
const left = commonTable<LeftInput>('left-input', (paneId) => inputDrops.get(paneId)?.takeUpLeft())
export const shareLeftInput = left.share

/** What the user had typed into the pane's agent and not sent is for the next one. */
export function keepDraft(paneId: string, draft: string): void {
  const { typed, at = 0 } = left.get(paneId) ?? {}
  left.set(paneId, { typed: followedBy({ draft, submitted: [], forAgent: true }, typed), at })
}

/** Before the programs of panes end that the user puts away: what he has begun there is for the next ones. */
export async function keepBegunTexts(paneIds: readonly string[]): Promise<void> {
  const begun = await Promise.all(paneIds.map(async (id) => [id, await ask(yelto.paneDraft(id))] as const))
  for (const [id, draft] of begun) if (draft?.text) keepDraft(id, draft.text)
}

/** What the user types into a pane that has neither a program nor a view here. */
export function leaveText(paneId: string, draft: string): void {
  const before = left.get(paneId) ?? { typed: emptyTyped(), at: 0, isLater: true }
  left.set(paneId, { ...before, typed: followedBy(before.typed, { draft, submitted: [] }) })
}

function leave(paneId: string, typed: TypedState, sentAt: number): void {
  if (!typedPreview(typed)) return
  const later = left.get(paneId)
  left.set(paneId, { typed: followedBy(typed, later?.typed), at: Math.max(sentAt, later?.at ?? 0) })
  const { workspaces } = useStore.getState()
  for (const id of left.keys()) if (!findPane(workspaces, id)) left.set(id)
}

/** What is typed into a pane without a running program, or while one starts, and its delivery once it takes texts. */
export interface Sleep {
  enterSleep(): void
  /** The pane sleeps, has ended or is starting: typed data comes here instead of going to the process. */
  readonly takesInput: boolean
  readonly waking: boolean
  /** Typed input waits for a program. */
  readonly holding: boolean
  /** The key is for the program though it still starts: it answers what it shows, or breaks the start off. */
  letsThrough(data: string): boolean
  takeSleepInput(data: string): void
  /** Starts the program and gives it what was typed; `line` tells so in the terminal. */
  startWake(line?: string): void
  /** The program is about to be ended and started again: what is typed from now on is for the next one. */
  expectStart(): void
  /** A program was asked for, or is found starting. */
  followStart(): void
  /** What was typed into an earlier view, and has reached no program, goes on here. */
  takeUpLeft(): void
  /** Numbered output came: somebody else may have started the program that this view takes for gone. */
  noteProgram(): void
  /** The program ended before it got everything. */
  interruptWake(): void
  leaveSleep(): void
  /** The user has read the lines that the program did not take. */
  closeRefused(): void
}

export function createSleep(core: PaneCore): Sleep {
  const { paneId, page, state, output, starting } = core
  let held: TypedState | undefined
  let wake: TypedState | undefined
  let wakeState: 'waking' | 'restarting' | 'starting' = 'starting'
  /** A delivery goes on only while this still has its value: an exit or a newer start ends it. */
  let wakeGen = 0
  let delivering = false
  /** Of the program that the wake is for. */
  let stage: StartStage = 'starting'
  /** The user has turned to the question. */
  let answering = false
  let typedAt = Number.NEGATIVE_INFINITY
  let sentAt = 0
  let refused: Refused[] = []

  const showBadge = (sleep: PaneView['sleep']): void => page.show({ sleep })
  const showWaking = (): void => {
    const preview = wake ? typedPreview(wake) : ''
    const isDraft = preview !== '' && wake?.submitted.length === 0
    // The overlay tells of an ordinary start already.
    const tells = preview !== '' || (wake && wakeState !== 'starting')
    showBadge(tells ? { state: wakeState, preview, ...(isDraft && { isDraft }) } : null)
  }

  /** An agent's screen tells when it takes texts. A command of the user's own may be a set-up for the shell itself. */
  const runsAgent = (): boolean => {
    // The view may not have drawn yet which program the pane has now.
    const harness = harnessOf(findPane(useStore.getState().workspaces, paneId)?.pane ?? page.pane())
    return harness !== undefined && harness !== 'generic'
  }

  const isAsked = (): boolean => {
    const status = useAgentStatusStore.getState().statuses[paneId]
    // The application's own question before the start has a dialog, which takes its keys itself.
    return stage === 'asking' || (status?.status === 'waiting' && !status.error && status.event !== START_QUESTION)
  }

  const submit = (line: string): Promise<Delivered> =>
    yelto.paneSubmit(paneId, line).catch((error) => ({ ok: false, reason: messageOf(error) }))

  const sendDraft = ({ draft, behind = 0 }: TypedState): void => {
    // A shell would run the lines of a raw text one by one. An agent's pane may not have drawn yet that it takes pastes.
    if (runsAgent()) core.input.sendInput(wrapPaste(draft))
    else if (draft.includes('\n')) core.clipboard.pasteText(draft)
    else core.input.sendInput(draft)
    const moves = Array.from(draft.slice(draft.length - behind), () => CURSOR_LEFT).join('')
    if (moves) core.input.sendInput(moves)
  }

  const stopDelivery = (): void => {
    wakeGen++
    delivering = false
  }

  const endWake = (): TypedState => {
    const rest = wake ?? emptyTyped()
    wake = undefined
    stage = 'starting'
    stopDelivery()
    showBadge(null)
    return rest
  }

  /** Shows the user what no program gets: it stands nowhere else. */
  const giveBack = (lines: readonly string[], reason: string): void => {
    refused = [...refused, ...lines.filter((text) => text.trim()).map((text) => ({ text, reason }))]
    page.show({ refused })
  }

  /** Gives the program what was typed for it, line by line, whenever it takes texts. */
  const deliver = async (generation: number): Promise<void> => {
    const isCurrent = (): boolean => !state.disposed && generation === wakeGen
    while (isCurrent()) {
      // The next line waits for its own turn.
      const known = stage === 'ready' ? 'starting' : stage
      // A line that he has begun would keep the application from having the program go on.
      const yields = wake?.submitted.length === 0 && wake.draft !== ''
      const next = (await ask(yelto.paneStartStage(paneId, known, yields))) ?? 'ready'
      if (!isCurrent() || !wake) return
      stage = next
      if (stage !== 'ready' && stage !== 'ended') continue
      const [line, ...rest] = wake.submitted
      const isForNobody = stage === 'ended' || (wake.forAgent && !runsAgent())
      if (isForNobody) {
        const reason = stage === 'ended' ? AGENT_ENDED : NO_AGENT
        const { submitted, draft } = endWake()
        giveBack([...submitted, draft], reason)
      } else if (line === undefined) {
        const typed = endWake()
        if (typed.draft) sendDraft(typed)
      } else {
        const given = { ...wake, draft: '', behind: 0, submitted: [line] }
        wake = { ...wake, submitted: rest }
        showWaking()
        const answer = await submit(line)
        if (answer.ok) continue
        if (answer.typed) giveBack([line], answer.reason)
        else takeBack(given, answer.reason, isCurrent())
      }
    }
  }

  /** `isCurrent`: the program that did not take the line still runs. */
  const takeBack = (line: TypedState, reason: string, isCurrent: boolean): void => {
    // The next view has it.
    if (state.disposed) leave(paneId, line, sentAt)
    // It follows the answer to a question that the program shows, or is for the next program.
    else if (wake && (!isCurrent || isAsked())) {
      wake = followedBy(line, wake)
      showWaking()
    } else if (state.exited || state.sleeping) hold(followedBy(line, held))
    else giveBack(line.submitted, reason)
  }

  const startDelivery = (): void => {
    if (delivering) return
    delivering = true
    void deliver(++wakeGen)
  }

  const takeLeft = (): TypedState => {
    const found = left.get(paneId)
    if (found) left.set(paneId)
    if (!found) return emptyTyped()
    const { typed, at } = found
    if (typed.submitted.length === 0) return typed
    if (Date.now() - at < SENT_MS) {
      sentAt = at
      return typed
    }
    const lines = [...typed.submitted, typed.draft].filter(Boolean)
    // A shell would run the lines of a raw text one by one.
    return { ...typed, submitted: [], draft: lines.join(runsAgent() ? '\n' : ' '), behind: 0 }
  }

  const withLeft = (typed = emptyTyped()): TypedState => {
    const isLater = left.get(paneId)?.isLater
    const found = takeLeft()
    return isLater ? followedBy(typed, found) : followedBy(found, typed)
  }

  /** What was typed so far belongs to the program that comes. */
  const expectProgram = (how: typeof wakeState): void => {
    wakeState = how
    wake = withLeft(held)
    held = undefined
    stage = 'starting'
    answering = false
    page.show({ heldPreview: '' })
    showWaking()
  }

  /** Gives what was typed to the program that `start` brings. */
  const wakeUp = (start: () => void): void => {
    expectProgram(state.sleeping ? 'waking' : 'restarting')
    state.sleeping = false
    state.exited = false
    usePaneRuntimeStore.getState().clearAsleep(paneId)
    page.show({ ended: null })
    start()
    startDelivery()
  }

  const takeUpLeft = (): void => {
    if (!left.get(paneId)) return
    if (!wake && (state.exited || state.sleeping)) {
      hold(withLeft(held))
      return
    }
    if (wake) {
      wake = withLeft(wake)
      showWaking()
    }
    followStart()
  }

  /** What the input line shows once all is drawn that was printed; a pane out of sight draws nothing. */
  const shownDraft = (): Promise<string> => {
    output.flushHidden()
    const drawn = new Promise<string>((resolve) => {
      core.widget.term.write('', () => resolve(core.inputBox.typedLines()))
    })
    return withDeadline(drawn, DRAWN_MS, () => '')
  }

  /** What the user has typed into an agent program that is about to end, and not sent, is for the agent that comes. */
  const carryDraft = async (): Promise<void> => {
    const drawn = shownDraft()
    const { text = '', onScreen } = (await ask(yelto.paneDraft(paneId))) ?? {}
    const shown = onScreen ? await drawn : ''
    const draft = wholeDraft(shown, text)
    if (draft === '' || !findPane(useStore.getState().workspaces, paneId)) return
    if (draft === undefined || !runsAgent()) {
      giveBack([draft ?? shown], draft === undefined ? ONLY_SHORT : NO_AGENT)
      return
    }
    keepDraft(paneId, draft)
    if (!state.disposed) takeUpLeft()
  }

  const followStart = (): void => {
    // The program that runs is about to be ended.
    if (core.process.respawning) return
    // A shell takes keys from the first moment on.
    if (!wake && !runsAgent() && !left.get(paneId)) return
    if (!wake) expectProgram('starting')
    startDelivery()
  }

  const startWake = (line?: string): void => {
    const note = line ?? (state.sleeping ? WAKE_LINE : RESTART_LINE)
    wakeUp(() => {
      output.say(note)
      core.process.doSpawn()
    })
  }

  /** A pane that is about to sleep out of sight may still print. */
  const restsInSight = (): boolean => state.exited || (state.sleeping && state.shown)

  const joinProgram = async (): Promise<void> => {
    // The last output of a program may come after its end.
    const runs = await ask(yelto.ptyHas(paneId))
    if (!runs || state.disposed || !restsInSight()) return
    wakeUp(() => {
      usePaneRuntimeStore.getState().clearExit(paneId)
      // The program has the size that it was started with, not this view's.
      state.cols = 0
      core.fitting.doFit()
    })
  }

  const typedAfter = (before: TypedState, data: string): TypedState => {
    const typed = feedTyped(before, data, before.forAgent || runsAgent())
    if (data === '\r' || typed.submitted.length > before.submitted.length) sentAt = Date.now()
    return typed
  }

  /** Keeps the input, or nothing when it would send nothing. */
  const hold = (typed: TypedState): void => {
    const preview = typedPreview(typed)
    held = preview ? typed : undefined
    if (state.sleeping) showBadge({ state: 'asleep', preview })
    else page.show({ heldPreview: preview })
  }

  const enterSleep = (): void => {
    if (state.sleeping || state.exited || wake || state.disposed) return
    state.sleeping = true
    state.liveFrame = false
    starting.endStarting('sleep')
    output.say(PROGRAM_GONE)
    hold(held ?? takeLeft())
  }

  const interruptWake = (): void => {
    if (wake) hold(endWake())
  }

  const leavePage = () => {
    const typed = wake ?? held
    if (!typed || !typedPreview(typed)) return
    left.set(paneId, { typed, at: sentAt })
    setTimeout(left.set, GOES_MS, paneId)
  }
  addEventListener('pagehide', leavePage)
  core.onEnd(() => removeEventListener('pagehide', leavePage))

  core.onEnd(() => {
    const typed = wake ?? held
    // A delivery in flight ends with it.
    wake = undefined
    held = undefined
    if (typed) leave(paneId, typed, sentAt)
  })

  core.onEnd(
    usePaneRuntimeStore.subscribe((now, before) => {
      if (!now.asleep[paneId] || before.asleep[paneId]) return
      if (wake && stage !== 'asking') {
        // The notice is older than the wish to wake the pane; its mark would hide the next sleep.
        now.clearAsleep(paneId)
        return
      }
      interruptWake()
      if (page.settings().paneSleepVisible !== false) enterSleep()
    }),
  )

  return {
    enterSleep,
    get takesInput() {
      return state.sleeping || state.exited || wake !== undefined
    },
    get waking() {
      return wake !== undefined
    },
    get holding() {
      return held !== undefined
    },
    letsThrough(data) {
      // The old program may still show a question.
      if (!wake || core.process.respawning) return false
      if (!isAsked()) answering = false
      else answering ||= performance.now() - typedAt >= PAUSE_MS
      if (answering) return true
      if (stage === 'drawing' && isBareKey(data)) return true
      return !typedPreview(wake) && (data === CTRL_C || (stage === 'drawing' && data === '\r'))
    },
    takeSleepInput(data) {
      if (wake) {
        typedAt = performance.now()
        wake = data === CTRL_C ? emptyTyped() : typedAfter(wake, data)
        showWaking()
        return
      }
      if (!state.sleeping && !state.exited) return
      if (!held && !wakesPane(data)) return
      const before = held ?? emptyTyped()
      held = typedAfter(before, data)
      const submits = held.submitted.length > before.submitted.length
      // Lines that an ended program did not take wait for another Enter.
      if (!submits && !(data === '\r' && held.submitted.length > 0)) hold(held)
      else if (state.exited) core.process.restart()
      else startWake()
    },
    startWake,
    expectStart() {
      // A start that is broken off gets no more of it.
      stopDelivery()
      // What a program has left on the screen of its pane is no draft.
      if (state.sleeping || state.exited) return
      if (!wake) expectProgram('starting')
      void carryDraft()
    },
    followStart,
    takeUpLeft,
    noteProgram() {
      if (restsInSight()) void joinProgram()
    },
    interruptWake,
    leaveSleep() {
      state.sleeping = false
      usePaneRuntimeStore.getState().clearAsleep(paneId)
      showBadge(null)
    },
    closeRefused() {
      refused = []
      page.show({ refused })
    },
  }
}
