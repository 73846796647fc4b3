import { commonTable, GOES_MS } from '#pages/kit/system'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { findPane } from '#pages/model/records'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import { harnessOf, START_QUESTION, type StartStage } from '#shared/programs/harness'
import type { PaneCore, PaneView } from './core.ts'
import { sanitizePaste, wrapPaste } from './paste.ts'
import { ask, dimLine, PROGRAM_GONE } from './process.ts'
import {
  emptyTyped,
  feedTyped,
  followedBy,
  isBareKey,
  type TypedState,
  typedPreview,
  wakesPane,
} from './typed-input.ts'

const WAKE_LINE = dimLine('панель проснулась')
const RESTART_LINE = dimLine('перезапуск')
const AGENT_ENDED = 'программа завершилась, а её оболочка выполнила бы текст как команды'
/** One line, without anything that a terminal would obey. */
const undelivered = (text: string, reason: string): string =>
  `${sanitizePaste(text).replace(/[\r\n\t]+/g, ' ')} (${reason})`
const undeliveredLine = (text: string, reason: string): string => dimLine(`не отправлено: ${undelivered(text, reason)}`)

/** A question that opens while the user types gets his keys only after a pause: he was not answering it. */
const PAUSE_MS = 700
const CTRL_C = '\x03'
const CURSOR_LEFT = '\x1b[D'

/** A line sent so long ago comes back as a draft: he who sent it may not expect it any more. */
const SENT_MS = 60_000

interface Left {
  typed: TypedState
  at: number
}

/** What no program has got yet, of panes whose view has gone. The next view may be another window's. */
const left = commonTable<Left>('left-input')
export const shareLeftInput = left.share

/** What the user had typed into the pane's program and not sent is for the next one. */
export function keepDraft(paneId: string, draft: string): void {
  left.set(paneId, { typed: followedBy({ draft, submitted: [] }, left.get(paneId)?.typed), at: Date.now() })
}

function leave(paneId: string, typed: TypedState): void {
  if (!typedPreview(typed)) return
  left.set(paneId, { typed: followedBy(typed, left.get(paneId)?.typed), at: Date.now() })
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

  const showBadge = (sleep: PaneView['sleep']): void => page.show({ sleep })
  const showWaking = (): void => {
    const preview = wake && typedPreview(wake)
    // The overlay tells of an ordinary start already.
    showBadge(preview || (wake && wakeState !== 'starting') ? { state: wakeState, preview: preview ?? '' } : null)
  }

  /** An agent's screen tells when it takes texts. A command of the user's own may be a set-up for the shell itself. */
  const runsAgent = (): boolean => {
    const harness = harnessOf(page.pane())
    return harness !== undefined && harness !== 'generic'
  }

  const isAsked = (): boolean => {
    const status = useAgentStatusStore.getState().statuses[paneId]
    // The application's own question before the start has a dialog, which takes its keys itself.
    return stage === 'asking' || (status?.status === 'waiting' && !status.error && status.event !== START_QUESTION)
  }

  /** Answers why the program did not take the line. */
  const submit = async (line: string): Promise<string | undefined> => {
    try {
      const given = await yelto.paneSubmit(paneId, line)
      return given?.ok === false ? given.reason : undefined
    } catch (error) {
      return messageOf(error)
    }
  }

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

  /** Gives the program what was typed for it, line by line, whenever it takes texts. */
  const deliver = async (generation: number): Promise<void> => {
    const isCurrent = (): boolean => !state.disposed && generation === wakeGen
    while (isCurrent()) {
      // The next line waits for its own turn.
      const known = stage === 'ready' ? 'starting' : stage
      const next = (await ask(yelto.paneStartStage(paneId, known))) ?? 'ready'
      if (!isCurrent() || !wake) return
      stage = next
      if (stage !== 'ready' && stage !== 'ended') continue
      const [line, ...rest] = wake.submitted
      if (stage === 'ended') {
        const { submitted, draft } = endWake()
        for (const text of [...submitted, draft]) if (text.trim()) output.say(undeliveredLine(text, AGENT_ENDED))
      } else if (line === undefined) {
        const typed = endWake()
        if (typed.draft) sendDraft(typed)
      } else {
        wake = { ...wake, submitted: rest }
        showWaking()
        const refusal = await submit(line)
        if (!refusal) continue
        // The next view has it.
        if (state.disposed) leave(paneId, { draft: '', submitted: [line] })
        // The program shows a question: the line follows the answer.
        else if (isCurrent() && wake && isAsked()) wake = { ...wake, submitted: [line, ...wake.submitted] }
        else if (runsAgent()) page.show({ refused: undelivered(line, refusal) })
        else output.say(undeliveredLine(line, refusal))
      }
    }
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
    if (typed.submitted.length === 0 || Date.now() - at < SENT_MS) return typed
    const lines = [...typed.submitted, typed.draft].filter(Boolean)
    // A shell would run the lines of a raw text one by one.
    return { submitted: [], draft: lines.join(runsAgent() ? '\n' : ' ') }
  }

  /** What was typed so far belongs to the program that comes. */
  const expectProgram = (how: typeof wakeState): void => {
    wakeState = how
    wake = followedBy(takeLeft(), held)
    held = undefined
    stage = 'starting'
    answering = false
    page.show({ heldPreview: '', refused: '' })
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
    left.set(paneId, { typed, at: Date.now() })
    setTimeout(left.set, GOES_MS, paneId)
  }
  addEventListener('pagehide', leavePage)
  core.onEnd(() => removeEventListener('pagehide', leavePage))

  core.onEnd(() => {
    const typed = wake ?? held
    // A delivery in flight ends with it.
    wake = undefined
    held = undefined
    if (typed) leave(paneId, typed)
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
        wake = data === CTRL_C ? emptyTyped() : feedTyped(wake, data)
        showWaking()
        return
      }
      if (!state.sleeping && !state.exited) return
      if (!held && !wakesPane(data)) return
      const before = held ?? emptyTyped()
      held = feedTyped(before, data)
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
      if (!wake && !state.sleeping && !state.exited) expectProgram('starting')
    },
    followStart,
    takeUpLeft() {
      if (!left.get(paneId)) return
      if (state.exited || state.sleeping) hold(takeLeft())
      else followStart()
    },
    noteProgram() {
      if (restsInSight()) void joinProgram()
    },
    interruptWake,
    leaveSleep() {
      state.sleeping = false
      usePaneRuntimeStore.getState().clearAsleep(paneId)
      showBadge(null)
    },
  }
}
