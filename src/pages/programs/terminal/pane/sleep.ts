import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import type { PaneCore, PaneView } from './core.ts'
import { sanitizePaste } from './paste.ts'
import { ask, dimLine, PROGRAM_GONE } from './process.ts'
import { emptyTyped, feedTyped, type TypedState, typedPreview, wakesPane } from './typed-input.ts'

const WAKE_LINE = dimLine('панель проснулась')
const RESTART_LINE = dimLine('перезапуск')
/** One line, without anything that a terminal would obey. */
const undeliveredLine = (text: string): string =>
  dimLine(`не отправлено: ${sanitizePaste(text).replace(/[\r\n\t]+/g, ' ')}`)

/** The view of a sleeping pane goes when its workspace is hidden; what was typed into it waits here for the next. */
const leftAsleep = new Map<string, TypedState>()

/** What is typed into a pane without a running program, and its delivery once there is one again. */
export interface Sleep {
  enterSleep(): void
  /** The pane sleeps, has ended or is waking: typed data comes here instead of going to the process. */
  readonly takesInput: boolean
  readonly waking: boolean
  /** Typed input waits for a program. */
  readonly holding: boolean
  takeSleepInput(data: string): void
  /** Starts the program and gives it what was typed; `line` tells so in the terminal. */
  startWake(line?: string): void
  /** Numbered output came: somebody else may have started the program that this view takes for gone. */
  noteProgram(): void
  /** The program ended before it got everything. */
  interruptWake(): void
  leaveSleep(): void
  dropHeld(): void
}

export function createSleep(core: PaneCore): Sleep {
  const { paneId, page, state, output, starting } = core
  let held: TypedState | undefined
  let wake: TypedState | undefined
  /** A delivery goes on only while this still has its value: an exit or a newer wake ends it. */
  let wakeGen = 0
  let wakeRestart = false

  const showBadge = (sleep: PaneView['sleep']): void => page.show({ sleep })
  const showWaking = (): void => {
    if (wake) showBadge({ waking: true, preview: typedPreview(wake), restart: wakeRestart })
  }

  const submit = async (line: string): Promise<boolean> => {
    try {
      return (await yelto.paneSubmit?.(paneId, line)) === true
    } catch {
      return false
    }
  }

  const deliver = async (generation: number): Promise<void> => {
    const isCurrent = (): boolean => !state.disposed && generation === wakeGen
    try {
      await yelto.paneAwaitReady?.(paneId)
    } catch {
      // Submitting waits for the program itself.
    }
    while (isCurrent() && wake && wake.submitted.length > 0) {
      const [line = '', ...rest] = wake.submitted
      wake = { draft: wake.draft, submitted: rest }
      showWaking()
      const sent = await submit(line)
      // The program may show a question: typing the line blindly could answer it.
      if (!sent && !state.disposed) output.say(undeliveredLine(line))
    }
    if (!isCurrent() || !wake) return
    const { draft } = wake
    wake = undefined
    showBadge(null)
    // A shell would run the lines of a raw text one by one.
    if (draft.includes('\n')) core.clipboard.pasteText(draft)
    else if (draft) core.input.sendInput(draft)
  }

  /** Gives what was typed to the program that `start` brings. */
  const wakeUp = (start: () => void): void => {
    wakeRestart = !state.sleeping
    state.sleeping = false
    state.exited = false
    wake = held ?? emptyTyped()
    held = undefined
    wakeGen++
    usePaneRuntimeStore.getState().clearAsleep(paneId)
    page.show({ ended: null, heldPreview: '' })
    showWaking()
    start()
    void deliver(wakeGen)
  }

  const startWake = (line?: string): void =>
    wakeUp(() => {
      output.say(line ?? (wakeRestart ? RESTART_LINE : WAKE_LINE))
      core.process.doSpawn()
    })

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
    if (state.sleeping) showBadge({ waking: false, preview, restart: false })
    else page.show({ heldPreview: preview })
  }

  const enterSleep = (): void => {
    if (state.sleeping || state.exited || wake || state.disposed) return
    state.sleeping = true
    state.liveFrame = false
    starting.endStarting('sleep')
    output.say(PROGRAM_GONE)
    hold(leftAsleep.get(paneId) ?? emptyTyped())
    leftAsleep.delete(paneId)
  }

  core.onEnd(() => {
    if (state.sleeping && held) leftAsleep.set(paneId, held)
  })

  core.onEnd(
    usePaneRuntimeStore.subscribe((now, before) => {
      if (!now.asleep[paneId] || before.asleep[paneId]) return
      // The notice is older than the wish to wake the pane; its mark would hide the next sleep.
      if (wake) now.clearAsleep(paneId)
      else if (page.settings().paneSleepVisible !== false) enterSleep()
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
    takeSleepInput(data) {
      if (wake) {
        wake = feedTyped(wake, data)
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
    noteProgram() {
      if (restsInSight()) void joinProgram()
    },
    interruptWake() {
      if (!wake) return
      const rest = wake
      wake = undefined
      wakeGen++
      showBadge(null)
      hold(rest)
    },
    leaveSleep() {
      state.sleeping = false
      usePaneRuntimeStore.getState().clearAsleep(paneId)
      showBadge(null)
    },
    dropHeld() {
      held = undefined
      page.show({ heldPreview: '' })
    },
  }
}
