import { commonTable, GOES_MS } from '#pages/kit/system'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { findPane } from '#pages/model/records'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import { harnessOf, isForAgent, programCan, START_QUESTION, type StartStage } from '#shared/programs/harness'
import {
  BEGUN,
  behindQueued,
  type Delivered,
  emptyTyped,
  feedTyped,
  followedBy,
  isBareKey,
  type LeftInput,
  type Refused,
  STOP_KEYS,
  type TypedState,
  typedPreview,
  wakesPane,
  wholeDraft,
} from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import type { PaneCore, PaneView } from './core.ts'
import { sanitizePaste, wrapPaste } from './paste.ts'
import { ask, dimLine, PROGRAM_GONE } from './process.ts'
import { inputDrops } from './registries.ts'

const WAKE_LINE = dimLine('панель проснулась')
const RESTART_LINE = dimLine('перезапуск')
const AGENT_ENDED = 'программа завершилась, а её оболочка выполнила бы текст как команды'
export const ONLY_SHORT = 'вставленного текста на экране не было целиком: вставьте его ещё раз'
const NO_AGENT = 'в панели больше нет агента, а терминал выполнил бы текст как команды'

/** A question that opens while the user types gets his keys only after a pause: he was not answering it. */
const PAUSE_MS = 700
const CTRL_C = '\x03'
const CURSOR_LEFT = '\x1b[D'

/** A line sent so long ago comes back as a draft: he who sent it may not expect it any more. */
const SENT_MS = 60_000

/** What no program has got yet, of panes without a view here. Another window may have one, or get it. */
const left = commonTable<LeftInput>('left-input', (key) => inputDrops.get(paneOf(key))?.takeUpLeft())
export const shareLeftInput = left.share

/** In the same table, what the view of a pane holds: a page that crashes leaves nothing else. */
const HELD = 'held:'
/** And what no program took, until the user has read it: a view may go before that. */
const REFUSED = 'refused:'

const KIND = new RegExp(`^(?:${HELD}|${REFUSED}|${BEGUN})`)
const paneOf = (key: string): string => key.replace(KIND, '')

/** What the user had typed into the pane's agent and not sent is for the next one. */
export function keepDraft(paneId: string, draft: string): void {
  const { typed, at = 0 } = left.get(paneId) ?? {}
  left.set(paneId, { typed: followedBy({ draft, submitted: [], forAgent: true }, typed), at })
}

/** What the user has written to the pane's program and it has not taken up. A paste that nobody has is told by its mark. */
export async function begunText(paneId: string): Promise<string> {
  const draft = await ask(yelto.paneDraft(paneId))
  return draft ? behindQueued(draft.queued, wholeDraft(draft) ?? draft.shown) : ''
}

/** Before the programs of panes end that the user puts away: what he has begun there is for the next ones. */
export async function keepBegunTexts(paneIds: readonly string[]): Promise<void> {
  const begun = await Promise.all(paneIds.map(async (id) => [id, await begunText(id)] as const))
  for (const [id, text] of begun) if (text) keepDraft(id, text)
}

/** In short, what the user has typed for the pane's agent and no program has taken: it would go with the pane. */
export async function unsentText(paneId: string): Promise<string> {
  const { text = '', shown = '' } = (await ask(yelto.paneDraft(paneId))) ?? {}
  const waiting = [REFUSED, BEGUN, '', HELD].flatMap((kind) => {
    const { typed = emptyTyped(), refused = [] } = left.get(kind + paneId) ?? {}
    return [...refused.map(({ text }) => text), ...typed.submitted, typed.draft]
  })
  return typedPreview({ submitted: waiting, draft: shown || text })
}

/** Tells who closes the pane of such a text; empty without one. */
export const unsentLine = ({ title }: Pane, text: string): string =>
  text && `В панели «${title}» остался неотправленный текст: «${text}».`

/** A text for the pane's input line: whichever window shows the pane types it, once the program takes texts. */
export function leaveText(paneId: string, text: string): void {
  const draft = sanitizePaste(text).replace(/\r\n?/g, '\n')
  const before = left.get(paneId) ?? { typed: emptyTyped(), at: 0, isLater: true }
  left.set(paneId, { ...before, typed: followedBy(before.typed, { draft, submitted: [] }) })
  inputDrops.get(paneId)?.takeUpLeft()
}

function leave(paneId: string, typed: TypedState, sentAt: number): void {
  if (!typedPreview(typed)) return
  const later = left.get(paneId)
  left.set(paneId, { typed: followedBy(typed, later?.typed), at: Math.max(sentAt, later?.at ?? 0) })
}

/** With a pane goes what was typed there. */
function forgetGone(): void {
  const { workspaces } = useStore.getState()
  for (const key of left.keys()) {
    if (!findPane(workspaces, paneOf(key))) left.set(key)
  }
}

/** What is typed into a pane without a running program, or while one starts, and its delivery once it takes texts. */
export interface Sleep {
  enterSleep(): void
  /** The pane sleeps, has ended or is starting: typed data comes here instead of going to the process. */
  readonly takesInput: boolean
  readonly waking: boolean
  /** Typed input waits for a program. */
  readonly holding: boolean
  /** The program waits for an answer of the user. */
  readonly isAsked: boolean
  /** The user types. What he goes on with when a question cuts in on him waits here until that is over. */
  noteTyping(): void
  /** The key is for the program though it still starts: it answers what it shows, or breaks the start off. */
  letsThrough(data: string): boolean
  takeSleepInput(data: string): void
  /**
   * Starts the program and gives it what was typed; `line` tells so in the terminal. `byUser`: he asks for that, and what he
   * has sent long ago is sent too.
   */
  startWake(line?: string, byUser?: boolean): void
  /** The program is about to be ended and started again: what is typed from now on is for the next one. */
  expectStart(): void
  /** A program was asked for, or is found in this stage of its start. */
  followStart(known: StartStage): void
  /** What has reached no program goes on here: it was typed into an earlier view, or left by `leaveText`. */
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
  /** Of the program that the wake is for; unknown at first where one runs already. */
  let stage: StartStage | undefined
  /** The program is not known to have run before the wake. */
  let isNew = true
  /** The user has turned to the question. */
  let answering = false
  /** What waits is the rest of a line that the program has: it goes there, and nothing is sent. */
  let isRest = false
  let typedAt = Number.NEGATIVE_INFINITY
  let sentAt = 0
  let isNoted = false
  /** The page has said its last words, and may live on for seconds. Meanwhile the text is the next view's. */
  let leaving: ReturnType<typeof setTimeout> | undefined
  const heldKey = HELD + paneId
  const refusedKey = REFUSED + paneId
  const begunKey = BEGUN + paneId

  /** For the page that follows if this one crashes. By then a sent line may have gone, so it comes back as a draft. */
  const note = (typed = emptyTyped()): void => {
    if (leaving !== undefined) return
    const isThere = typedPreview(typed) !== ''
    if (isThere || isNoted) left.set(heldKey, isThere ? { typed, at: 0 } : undefined)
    isNoted = isThere
  }

  /** Something was begun, and nothing is to be sent. */
  const isUnsent = (typed = emptyTyped()): boolean => (typed.submitted.length === 0 ? typed.draft !== '' : isRest)

  const showBadge = (sleep: PaneView['sleep']): void => page.show({ sleep })
  const showWaking = (): void => {
    note(wake)
    const preview = wake ? typedPreview(wake) : ''
    const isDraft = preview !== '' && isUnsent(wake)
    // The overlay tells of an ordinary start already, and a program that is up takes the text at once.
    const tells = stage !== undefined && (preview !== '' || (wake && wakeState !== 'starting'))
    showBadge(tells ? { state: stage === 'asking' ? stage : wakeState, preview, ...(isDraft && { isDraft }) } : null)
  }

  /** An agent's screen tells when it takes texts. A command of the user's own may be a set-up for the shell itself. */
  const runsAgent = (): boolean =>
    // The view may not have drawn yet which program the pane has now.
    isForAgent(findPane(useStore.getState().workspaces, paneId)?.pane ?? page.pane())

  const isAsked = (): boolean => {
    const status = useAgentStatusStore.getState().statuses[paneId]
    // The application's own question before the start has a dialog, which takes its keys itself.
    return stage === 'asking' || (status?.status === 'waiting' && !status.error && status.event !== START_QUESTION)
  }

  /** Who types on without a pause has not read the question yet. */
  const isAnswering = (): boolean => {
    if (!isAsked()) answering = false
    else answering ||= performance.now() - typedAt >= PAUSE_MS
    return answering
  }

  /** The last line that went to the program, also in an earlier delivery: what was typed after it must not overtake it. */
  let underWay: Promise<unknown> | undefined
  const submit = (line: string): Promise<Delivered> => {
    const answer: Promise<Delivered> = yelto
      .paneSubmit(paneId, line)
      .catch((error) => ({ ok: false, reason: messageOf(error) }))
    underWay = answer
    return answer
  }

  const sendDraft = ({ draft, behind = 0 }: TypedState): void => {
    // A new program may not have told yet that it takes pastes, or the view may not have read it. A shell that takes none
    // would run the lines one by one, also the one that an agent has left.
    const isUntold = isNew || state.restoring || !state.shown
    const takesLines =
      (runsAgent() && isUntold) || wakeState !== 'starting' || core.widget.term.modes.bracketedPasteMode
    core.input.sendInput(wrapPaste(takesLines ? draft : draft.replaceAll('\n', ' ')))
    const moves = Array.from(draft.slice(draft.length - behind), () => CURSOR_LEFT).join('')
    if (moves) core.input.sendInput(moves)
  }

  const stopDelivery = (): void => {
    wakeGen++
    delivering = false
  }

  const endWake = (): TypedState => {
    const typed = wake ?? emptyTyped()
    const rest = isRest ? aged(typed, 0) : typed
    wake = undefined
    isRest = false
    stopDelivery()
    note()
    showBadge(null)
    return rest
  }

  /** The pane may be shown again by the time at which its last view hears of a line. */
  const nextView = () => inputDrops.get(paneId)

  const refusedSoFar = (): readonly Refused[] => left.get(refusedKey)?.refused ?? []

  /** Shows the user what no program gets: it stands nowhere else. */
  const giveBack = (lines: readonly string[], reason: string): void => {
    const given = lines.filter((text) => text.trim()).map((text) => ({ text, reason }))
    const refused = [...refusedSoFar(), ...given]
    if (given.length > 0) left.set(refusedKey, { typed: emptyTyped(), at: 0, refused })
    if (state.disposed) nextView()?.takeUpLeft()
    else page.show({ refused })
  }

  /** Gives the program what was typed for it, line by line, whenever it takes texts. */
  const deliver = async (generation: number): Promise<void> => {
    const isCurrent = (): boolean => !state.disposed && generation === wakeGen
    if (underWay) await underWay
    while (isCurrent()) {
      // The next line waits for its own turn.
      const known = stage === 'ready' ? 'starting' : stage
      // A line that he has begun would keep the application from having the program go on.
      const yields = isUnsent(wake)
      const next = (await ask(yelto.paneStartStage(paneId, known, yields))) ?? 'ready'
      if (!isCurrent() || !wake) return
      stage = next
      if (stage !== 'ready' && stage !== 'ended') {
        showWaking()
        continue
      }
      // He has begun it only since the question was asked.
      if (stage === 'ready' && !yields && isUnsent(wake)) continue
      const [line, ...rest] = wake.submitted
      const isForNobody = stage === 'ended' || (wake.forAgent && !runsAgent())
      if (isForNobody) {
        const reason = stage === 'ended' ? AGENT_ENDED : NO_AGENT
        const { submitted, draft } = endWake()
        giveBack([...submitted, draft], reason)
      } else if (line === undefined || isRest) {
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
    if (state.disposed) {
      leave(paneId, line, sentAt)
      nextView()?.takeUpLeft()
    }
    // It follows the answer to a question that the program shows, or is for the next program.
    else if (wake && (!isCurrent || isAsked())) {
      wake = followedBy(line, wake)
      showWaking()
    } else if (state.exited || state.sleeping) hold(followedBy(line, held))
    else giveBack(line.submitted, reason)
  }

  const startDelivery = (): void => {
    if (delivering || leaving !== undefined) return
    delivering = true
    void deliver(++wakeGen)
  }

  /** What was sent long ago is only a draft for the program that comes. */
  const aged = (typed: TypedState, at: number): TypedState => {
    if (typed.submitted.length === 0 || Date.now() - at < SENT_MS) return typed
    const lines = [...typed.submitted, typed.draft].filter(Boolean)
    // A shell would run the lines of a raw text one by one.
    return { ...typed, submitted: [], draft: lines.join(runsAgent() ? '\n' : ' '), behind: 0 }
  }

  /** A note that is not this view's own is that of a page that has crashed. */
  const foundNote = (): LeftInput | undefined => (isNoted ? undefined : left.get(heldKey))
  /** Something was left for the pane, and not by this view. */
  const isLeft = (): boolean =>
    leaving === undefined && (left.get(paneId) ?? left.get(begunKey) ?? foundNote()) !== undefined

  const takeLeft = (): TypedState => {
    if (!isLeft()) return emptyTyped()
    const { typed: noted = emptyTyped(), at: notedAt = 0 } = foundNote() ?? {}
    const { typed = emptyTyped(), at = 0 } = left.get(paneId) ?? {}
    const begun = left.get(begunKey)?.typed ?? emptyTyped()
    for (const key of [paneId, begunKey]) left.set(key)
    if (!isNoted) left.set(heldKey)
    const taken = followedBy(begun, followedBy(aged(noted, notedAt), aged(typed, at)))
    if (taken.submitted.length > 0) sentAt = at
    return taken
  }

  const withLeft = (typed = emptyTyped()): TypedState => {
    const isLater = left.get(paneId)?.isLater
    const taken = takeLeft()
    return isLater ? followedBy(typed, taken) : followedBy(taken, typed)
  }

  /** What was typed so far belongs to the program that comes. `known`: its stage, unless it has to be asked for. */
  const expectProgram = (how: typeof wakeState, known: StartStage | undefined): void => {
    wakeState = how
    isNew = known !== undefined
    wake = withLeft(wake ? followedBy(wake, held) : held)
    held = undefined
    stage = known
    answering = false
    page.show({ heldPreview: '' })
    showWaking()
  }

  /** Gives what was typed to the program that `start` brings. */
  const wakeUp = (start: () => void): void => {
    if (held) held = aged(held, sentAt)
    expectProgram(state.sleeping ? 'waking' : 'restarting', 'starting')
    state.sleeping = false
    state.exited = false
    usePaneRuntimeStore.getState().clearAsleep(paneId)
    page.show({ ended: null })
    start()
    startDelivery()
  }

  const takeUpLeft = (): void => {
    const refused = refusedSoFar()
    if (refused.length > 0) page.show({ refused })
    if (!isLeft()) return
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

  /** What the user has typed into an agent program that is about to end, and not sent, is for the agent that comes. */
  const carryDraft = async (): Promise<void> => {
    const { text = '', shown = '', queued } = (await ask(yelto.paneDraft(paneId))) ?? {}
    const typed = wholeDraft({ shown, text })
    const draft = behindQueued(queued, typed)
    if (!(draft || shown) || !findPane(useStore.getState().workspaces, paneId)) return
    if (typed === undefined) giveBack([shown], ONLY_SHORT)
    if (!draft) return
    if (!runsAgent()) {
      giveBack([draft], NO_AGENT)
      return
    }
    keepDraft(paneId, draft)
    if (!state.disposed) takeUpLeft()
  }

  const followStart = (known?: StartStage): void => {
    // The program that runs is about to be ended.
    if (core.process.respawning) return
    // A shell takes keys from the first moment on.
    if (!wake && !runsAgent() && !isLeft()) return
    if (!wake) expectProgram('starting', known)
    startDelivery()
  }

  const startWake = (line = state.sleeping ? WAKE_LINE : RESTART_LINE, byUser = false): void => {
    if (byUser) sentAt = Date.now()
    wakeUp(() => {
      output.say(line)
      core.process.doSpawn()
    })
  }

  /** The program that was asked for may not have come: another one was still ending, or it was put to sleep itself. */
  const startAgain = async (): Promise<void> => {
    // A stage that is told now may be that of no program at all.
    stopDelivery()
    const runs = await ask(yelto.ptyHas(paneId))
    if (!wake || state.disposed || core.process.respawning) return
    if (runs === false) core.process.doSpawn()
    else startDelivery()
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
    if (data === CTRL_C) return emptyTyped()
    const typed = feedTyped(before, data, before.forAgent || runsAgent())
    const sends = data === '\r' || typed.submitted.length > before.submitted.length
    if (sends) sentAt = isRest ? 0 : Date.now()
    return typed
  }

  /** Keeps the input, or nothing when it would send nothing. */
  const hold = (typed: TypedState): void => {
    const preview = typedPreview(typed)
    held = preview ? typed : undefined
    note(held)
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

  const stay = () => {
    if (leaving === undefined) return
    clearTimeout(leaving)
    leaving = undefined
    left.set(paneId)
  }
  const leavePage = () => {
    const typed = wake ?? held
    if (!typed || !typedPreview(typed)) return
    // First, or another view could find both.
    note()
    left.set(paneId, { typed, at: sentAt })
    stopDelivery()
    clearTimeout(leaving)
    leaving = setTimeout(() => {
      stay()
      note(wake ?? held)
      if (wake) startDelivery()
    }, GOES_MS)
  }
  addEventListener('pagehide', leavePage)
  core.onEnd(() => removeEventListener('pagehide', leavePage))

  core.onEnd(() => {
    stay()
    const typed = wake ?? held
    // A delivery in flight ends with it.
    wake = undefined
    held = undefined
    note()
    if (typed) leave(paneId, typed, sentAt)
    forgetGone()
  })

  core.onEnd(
    usePaneRuntimeStore.subscribe((now, before) => {
      if (!now.asleep[paneId] || before.asleep[paneId]) return
      if (wake && stage !== 'asking') {
        // The notice is older than the wish to wake the pane; its mark would hide the next sleep.
        now.clearAsleep(paneId)
        void startAgain()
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
    get isAsked() {
      return isAsked()
    },
    noteTyping() {
      if (wake || state.exited || state.sleeping || !programCan(harnessOf(page.pane()), 'cutsIn')) return
      const isAnswer = isAnswering()
      typedAt = performance.now()
      if (isAnswer || !isAsked()) return
      followStart()
      isRest = wake !== undefined
    },
    letsThrough(data) {
      // The old program may still show a question.
      if (!wake || core.process.respawning) return false
      if (isAnswering() || (isRest && STOP_KEYS.includes(data))) return true
      if (stage === 'drawing' && isBareKey(data)) return true
      return !typedPreview(wake) && (data === CTRL_C || (stage === 'drawing' && data === '\r'))
    },
    takeSleepInput(data) {
      if (wake) {
        typedAt = performance.now()
        wake = typedAfter(wake, data)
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
      if (!wake) expectProgram('starting', 'starting')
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
      left.set(refusedKey)
      page.show({ refused: [] })
    },
  }
}
