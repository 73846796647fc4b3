import {
  AGENT_FIRST_FRAME_CHARS,
  AGENT_QUIET_MIN_CHARS,
  AGENT_QUIET_MS,
  RESUMABLE,
  START_OVERLAY_MAX_MS,
} from './constants.ts'
import type { PaneCore } from './core.ts'
import { visibleChars } from './terminal-data.ts'

export type StartEnd = 'chars' | 'input' | 'quiet' | 'alt' | 'max' | 'exit' | 'sleep' | 'restart'

/** The overlay that stays until the program has drawn something, and the times of its start for diagnosis. */
export interface Starting {
  beginStarting(): void
  endStarting(reason: StartEnd): void
  /** `fromProcess`: not a note that the application wrote into the pane. */
  noteStartingOutput(data: string, fromProcess: boolean): void
  readonly active: boolean
  /** Keeps the first time of each name. */
  traceMark(name: string): void
  traceNote(name: string, value: unknown): void
  /** The process was resized; of interest once after its start. */
  traceResize(size: string): void
  /** No start follows. */
  traceDrop(): void
}

interface StartWatch {
  chars: number
  timer: ReturnType<typeof setTimeout>
  quiet?: ReturnType<typeof setTimeout>
}

export function createStarting(core: PaneCore): Starting {
  const { page, widget, debug } = core
  let watch: StartWatch | undefined
  let trace: { startedAt: number; record: Record<string, unknown> } | undefined

  const traceMark = (name: string): void => {
    if (trace && !(name in trace.record)) trace.record[name] = Math.round(performance.now() - trace.startedAt)
  }
  const traceNote = (name: string, value: unknown): void => {
    if (trace) trace.record[name] = value
  }
  const traceBegin = (): void => {
    trace = { startedAt: performance.now(), record: {} }
  }
  const traceFlush = (end: string): void => {
    const record = trace?.record
    trace = undefined
    if (record && 'spawn' in record) debug({ ...record, ev: 'spawn', side: 'ui', agent: page.pane().agent, end })
  }

  const stopTimers = (): void => {
    clearTimeout(watch?.timer)
    clearTimeout(watch?.quiet)
    watch = undefined
  }

  const endStarting = (reason: StartEnd): void => {
    if (!watch) return
    stopTimers()
    page.show({ startingAt: null, bigChatMb: 0 })
    traceMark('overlayOff')
    traceNote('overlayBy', reason)
    traceFlush(reason)
  }

  traceBegin()
  const alternate = widget.term.buffer.onBufferChange(({ type }) => {
    if (type === 'alternate') endStarting('alt')
  })
  core.onEnd(() => {
    alternate.dispose()
    stopTimers()
    traceFlush('unmount')
  })

  return {
    beginStarting() {
      endStarting('restart')
      watch = { chars: 0, timer: setTimeout(() => endStarting('max'), START_OVERLAY_MAX_MS) }
      page.show({ startingAt: Date.now() })
      if (trace) return
      traceBegin()
      traceNote('respawn', true)
    },
    endStarting,
    noteStartingOutput(data, fromProcess) {
      if (!watch) return
      const isAgent = RESUMABLE.includes(page.pane().agent)
      if (isAgent && !fromProcess) return
      watch.chars += visibleChars(data)
      if (watch.chars >= (isAgent ? AGENT_FIRST_FRAME_CHARS : 1)) {
        endStarting('chars')
        return
      }
      if (!isAgent || watch.chars === 0) return
      widget.term.write('', () => {
        if (watch && core.inputBox.region()?.agent) endStarting('input')
      })
      if (watch.chars < AGENT_QUIET_MIN_CHARS) return
      clearTimeout(watch.quiet)
      watch.quiet = setTimeout(() => endStarting('quiet'), AGENT_QUIET_MS)
    },
    get active() {
      return watch !== undefined
    },
    traceMark,
    traceNote,
    traceResize(size) {
      if (!trace || !('spawn' in trace.record) || 'firstResize' in trace.record) return
      traceMark('firstResize')
      traceNote('resizedTo', size)
    },
    traceDrop() {
      trace = undefined
    },
  }
}
