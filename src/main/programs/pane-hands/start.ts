import { type Clock, pause } from '#main/base/timing'
import type { Harness } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { userMessage } from '#shared/platform'

/** A page that was asked to start a program begins with that at once, unless it is busy. */
const START_MS = 15_000
/** Agent programs take some seconds to end. */
const END_MS = 10_000
const START_POLL_MS = 100

export const CLOSED = 'терминал уже закрыт'
export const STOPPED = 'остановлено'
const NO_TERMINAL = 'в этой панели нет терминала'
const NOT_STARTED = 'программа в терминале не запустилась'
const ASKED_BEFORE_START = 'перед запуском программы нужен ответ человека: доверяет ли он папке'

/** `closed`: there is no such pane any more. */
type Raised = { ok: true } | { ok: false; reason: string; closed?: true }
type Ensured = { ok: true; fresh: boolean } | Exclude<Raised, { ok: true }>

export interface WaitOptions {
  /** Ends the wait; a text is not typed then, or stays without its Enter. */
  signal?: AbortSignal
  /**
   * How long the human may take to answer a question that stands in the way. Without it the reason comes at once: that is
   * for what he has just clicked.
   */
  wait?: number
  /** Hears once why the text has to wait for the human. */
  onWait?(reason: string): void
}

interface StartDeps {
  shell: Pick<Shell, 'inPage'>
  terminals: Pick<Terminals, 'has' | 'isLaunching' | 'isEnding' | 'on'>
  harness: Pick<Harness, 'awaitsAnswer'>
  clock: Clock
  /** Hears that somebody is about to give the pane something. */
  wanted(paneId: string): void
}

/** Starts the programs of panes, whether a window shows them or not. */
export function createStart({ shell, terminals, harness, clock, wanted }: StartDeps) {
  const isUp = (paneId: string) => terminals.has(paneId) && !terminals.isEnding(paneId)

  async function until(holds: () => boolean, ms: number): Promise<boolean> {
    const end = clock.now() + ms
    while (!holds() && clock.now() < end) await pause(clock, START_POLL_MS)
    return holds()
  }

  /** Waits for the start of a program, however long its launch takes to prepare. */
  async function untilStarted(paneId: string, holds: () => boolean): Promise<void> {
    let isOver: boolean
    do isOver = await until(holds, START_MS)
    while (!isOver && terminals.isLaunching(paneId))
  }

  /** Has the main window start the pane's program when it has none, or wake it; its process comes a little later. */
  async function raise(paneId: string, draft?: string): Promise<Raised> {
    try {
      const { spawned } = await shell.inPage('ensurePane', { paneId, ...(draft && { draft }) })
      return spawned || terminals.has(paneId) ? { ok: true } : { ok: false, reason: NO_TERMINAL }
    } catch (error) {
      const reason = userMessage(error)
      return reason.includes('не найдена') ? { ok: false, reason: CLOSED, closed: true } : { ok: false, reason }
    }
  }

  /**
   * As `raise`, and waits for the process. `fresh`: the pane had none. `draft`: what the user had typed into the program
   * before and not sent; the new one gets it.
   */
  async function ensure(paneId: string, options: WaitOptions & { draft?(): string } = {}): Promise<Ensured> {
    const { signal, wait = 0, onWait, draft } = options
    wanted(paneId)
    if (isUp(paneId)) return { ok: true, fresh: false }
    await until(() => !terminals.has(paneId), END_MS)

    let refused = false
    const forget = terminals.on('released', (released) => {
      refused ||= released === paneId
    })
    try {
      // A window that knows of the end keeps the keys. Those that it sent before have come when it answers.
      if (draft) await shell.inPage('list', {}).catch(() => {})
      const raised = await raise(paneId, draft?.())
      if (!raised.ok) return raised
      // The end of a launch that was called off says nothing about the one that has taken its place.
      const isRefused = () => refused && !terminals.isLaunching(paneId)
      const isOver = () => terminals.has(paneId) || isRefused() || signal?.aborted === true
      // The application may ask whether the user trusts the folder before it starts anything there.
      const isAsked = () => harness.awaitsAnswer(paneId)
      const isHeldUp = () => isOver() || isAsked()
      await untilStarted(paneId, isHeldUp)
      if (!isOver() && isAsked() && wait > 0) onWait?.(ASKED_BEFORE_START)
      const end = clock.now() + wait
      while (!isOver() && isAsked() && clock.now() < end) {
        await until(() => isOver() || !isAsked(), end - clock.now())
        await untilStarted(paneId, isHeldUp)
      }
      if (terminals.has(paneId)) return { ok: true, fresh: true }
      if (signal?.aborted) return { ok: false, reason: STOPPED }
      return { ok: false, reason: isAsked() ? ASKED_BEFORE_START : NOT_STARTED }
    } finally {
      forget()
    }
  }

  return { isUp, raise, ensure }
}
