import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { useAgentStatusStore } from '#pages/model/statuses'
import { messageOf } from '#shared/base'
import { harnessOf, START_QUESTION, type StartStage } from '#shared/programs/harness'
import type { PaneCore, PaneView } from './core.ts'
import { sanitizePaste, wrapPaste } from './paste.ts'
import { ask, dimLine, PROGRAM_GONE } from './process.ts'
import { emptyTyped, feedTyped, type TypedState, typedPreview, wakesPane } from './typed-input.ts'

const WAKE_LINE = dimLine('панель проснулась')
const RESTART_LINE = dimLine('перезапуск')
const AGENT_ENDED = 'программа завершилась, а её оболочка выполнила бы текст как команды'
/** One line, without anything that a terminal would obey. */
const undeliveredLine = (text: string, reason: string): string =>
  dimLine(`не отправлено: ${sanitizePaste(text).replace(/[\r\n\t]+/g, ' ')} (${reason})`)

/** A question that opens while the user types gets his keys only after a pause: he was not answering it. */
const PAUSE_MS = 700
const CTRL_C = '\x03'

/** What was typed for the next program of a pane whose view has gone: a sleeping pane has none while it is out of sight. */
const left = new Map<string, TypedState>()

/** What is typed into a pane without a running program, or while one starts, and its delivery once it takes texts. */
export interface Sleep {
  enterSleep(): void
  /** The pane sleeps, has ended or is starting: typed data comes here instead of going to the process. */
  readonly takesInput: boolean
  readonly waking: boolean
  /** Typed input waits for a program. */
  readonly holding: boolean
  /** The key is for the program though it still starts: it answers a question, or breaks the start off. */
  letsThrough(data: string): boolean
  takeSleepInput(data: string): void
  /** Starts the program and gives it what was typed; `line` tells so in the terminal. */
  startWake(line?: string): void
  /** The program is about to be ended and started again: what is typed from now on is for the next one. */
  expectStart(): void
  /** A program was asked for, or is found starting. */
  followStart(): void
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
  /** The starting program wants an answer. */
  let asking = false
  /** The user has turned to the question. */
  let answering = false
  let typedAt = Number.NEGATIVE_INFINITY

  const showBadge = (sleep: PaneView['sleep']): void => page.show({ sleep })
  const showWaking = (): void => {
    const preview = wake && typedPreview(wake)
    // The overlay tells of an ordinary start already.
    showBadge(preview || (wake && wakeState !== 'starting') ? { state: wakeState, preview: preview ?? '' } : null)
  }

  const isAsked = (): boolean => {
    const status = useAgentStatusStore.getState().statuses[paneId]
    // The application's own question before the start has a dialog, which takes its keys itself.
    return asking || (status?.status === 'waiting' && !status.error && status.event !== START_QUESTION)
  }

  /** Answers why the program did not take the line. */
  const submit = async (line: string): Promise<string | undefined> => {
    try {
      const given = await yelto.paneSubmit?.(paneId, line)
      return given?.ok === false ? given.reason : undefined
    } catch (error) {
      return messageOf(error)
    }
  }

  const sendDraft = (draft: string): void => {
    // A shell would run the lines of a raw text one by one. An agent's pane may not have drawn yet that it takes pastes.
    if (harnessOf(page.pane())) core.input.sendInput(wrapPaste(draft))
    else if (draft.includes('\n')) core.clipboard.pasteText(draft)
    else core.input.sendInput(draft)
  }

  const endWake = (): TypedState => {
    const rest = wake ?? emptyTyped()
    wake = undefined
    asking = false
    wakeGen++
    showBadge(null)
    return rest
  }

  /** Gives the program what was typed for it, line by line, whenever it takes texts. */
  const deliver = async (generation: number): Promise<void> => {
    const isCurrent = (): boolean => !state.disposed && generation === wakeGen
    let known: StartStage = 'starting'
    while (isCurrent()) {
      const stage: StartStage = (await ask(yelto.paneStartStage?.(paneId, known))) ?? 'ready'
      if (!isCurrent() || !wake) return
      asking = stage === 'asking'
      known = asking ? 'asking' : 'starting'
      if (stage === 'starting' || asking) continue
      const [line, ...rest] = wake.submitted
      if (stage === 'ended') {
        const { submitted, draft } = endWake()
        for (const text of [...submitted, draft]) if (text.trim()) output.say(undeliveredLine(text, AGENT_ENDED))
      } else if (line === undefined) {
        const { draft } = endWake()
        if (draft) sendDraft(draft)
      } else {
        wake = { draft: wake.draft, submitted: rest }
        showWaking()
        const refusal = await submit(line)
        if (!refusal || state.disposed) continue
        // The program shows a question: the line follows the answer.
        if (isCurrent() && wake && isAsked()) wake = { draft: wake.draft, submitted: [line, ...wake.submitted] }
        else output.say(undeliveredLine(line, refusal))
      }
    }
  }

  /** What was typed so far belongs to the program that comes. */
  const expectProgram = (how: typeof wakeState): void => {
    wakeState = how
    wake = held ?? left.get(paneId) ?? emptyTyped()
    held = undefined
    left.delete(paneId)
    asking = false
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
    void deliver(++wakeGen)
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
    const runs = await ask(yelto.ptyHas?.(paneId))
    if (!runs || state.disposed || !restsInSight()) return
    wakeUp(() => {
      usePaneRuntimeStore.getState().clearExit(paneId)
      // It has the size that it was started with, not this view's.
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
    hold(held ?? left.get(paneId) ?? emptyTyped())
    left.delete(paneId)
  }

  const interruptWake = (): void => {
    if (wake) hold(endWake())
  }

  core.onEnd(() => {
    const typed = wake ?? (state.sleeping ? held : undefined)
    if (typed && typedPreview(typed)) left.set(paneId, typed)
  })

  core.onEnd(
    usePaneRuntimeStore.subscribe((now, before) => {
      if (!now.asleep[paneId] || before.asleep[paneId]) return
      if (wake && !asking) {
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
      if (!wake) return false
      if (!isAsked()) answering = false
      else answering ||= performance.now() - typedAt >= PAUSE_MS
      return answering || (data === CTRL_C && !typedPreview(wake))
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
      if (!wake && !state.sleeping && !state.exited) expectProgram('starting')
    },
    followStart() {
      // A wake follows its program itself, and a shell takes keys from the first moment on.
      if (wake || !(harnessOf(page.pane()) || left.has(paneId))) return
      expectProgram('starting')
      void deliver(++wakeGen)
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
