import { isForAgent } from '#shared/programs/harness'
import { READS_LINE, shellAsks } from '#shared/programs/terminals'
import { AGENT_FIRST_FRAME_CHARS, AGENT_QUIET_MIN_CHARS, AGENT_QUIET_MS, START_OVERLAY_MAX_MS } from './constants.ts'
import type { PaneCore } from './core.ts'
import { visibleChars } from './terminal-data.ts'

export type StartEnd = 'chars' | 'input' | 'quiet' | 'alt' | 'max' | 'exit' | 'sleep' | 'restart'

/** What shells print when a line is complete and its command begins: before that they echo what was typed. */
const COMMAND_BEGINS = '\x1b[?2004l'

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
  startedAt: number
  /** Of what the program has drawn. */
  chars: number
  /** The shell has handed over to the agent program. */
  begun: boolean
  /** Somebody has read a line since: the agent program, or the shell behind it. */
  reads: boolean
  /** It takes long: whatever it draws first ends the overlay. */
  late: boolean
  timer: ReturnType<typeof setTimeout>
  quiet?: ReturnType<typeof setTimeout>
}

export function createStarting(core: PaneCore): Starting {
  const { page, widget, debug } = core
  let watch: StartWatch | undefined
  /** The look at the screen while the program has all of it and has drawn nothing there. */
  let blank: { dispose(): void } | undefined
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

  const startsAgent = (): boolean => isForAgent(page.pane())

  /** The start script of the shell waits for an answer. */
  const isAsked = (): boolean => {
    const { line, cursorY } = core.inputBox.gridView()
    return shellAsks(line(cursorY)?.text ?? '')
  }

  const stopTimers = (): void => {
    clearTimeout(watch?.timer)
    clearTimeout(watch?.quiet)
    watch = undefined
  }

  const endBlank = (): void => {
    if (!blank) return
    blank.dispose()
    blank = undefined
    page.show({ startingAt: null })
  }

  const endBlankOnceDrawn = (): void => {
    const { active } = widget.term.buffer
    const rows = Array.from({ length: widget.term.rows }, (_, y) => active.getLine(active.baseY + y))
    // Programs paint their background with spaces.
    if (rows.some((row) => row?.translateToString().trim())) endBlank()
  }

  const endStarting = (reason: StartEnd): void => {
    endBlank()
    if (!watch) return
    stopTimers()
    page.show({ startingAt: null, bigChatMb: 0 })
    traceMark('overlayOff')
    traceNote('overlayBy', reason)
    traceFlush(reason)
  }

  const takeLong = (): void => {
    if (watch?.begun && watch.chars === 0) watch.late = true
    else endStarting('max')
  }

  traceBegin()
  const alternate = widget.term.buffer.onBufferChange(({ type }) => {
    if (type !== 'alternate') return endBlank()
    const startedAt = watch?.startedAt
    endStarting('alt')
    if (!startedAt || !startsAgent()) return
    // Some agent programs take the whole screen at once, and draw there much later.
    blank = widget.term.onWriteParsed(endBlankOnceDrawn)
    page.show({ startingAt: startedAt })
  })
  core.onEnd(() => {
    alternate.dispose()
    blank?.dispose()
    stopTimers()
    traceFlush('unmount')
  })

  return {
    beginStarting() {
      endStarting('restart')
      const startedAt = Date.now()
      watch = {
        startedAt,
        chars: 0,
        begun: false,
        reads: false,
        late: false,
        timer: setTimeout(takeLong, START_OVERLAY_MAX_MS),
      }
      page.show({ startingAt: startedAt })
      if (trace) return
      traceBegin()
      traceNote('respawn', true)
    },
    endStarting,
    noteStartingOutput(data, fromProcess) {
      if (!watch) return
      const isAgent = startsAgent()
      if (isAgent && !fromProcess) return
      const begins = isAgent ? data.lastIndexOf(COMMAND_BEGINS) : -1
      if (begins >= 0) {
        clearTimeout(watch.quiet)
        watch.chars = 0
        watch.begun = true
      }
      const drawn = begins < 0 ? data : data.slice(begins)
      watch.chars += visibleChars(drawn)
      watch.reads ||= watch.begun && drawn.includes(READS_LINE)
      if (watch.chars >= (isAgent && !watch.late ? AGENT_FIRST_FRAME_CHARS : 1)) {
        endStarting('chars')
        return
      }
      if (!isAgent || watch.chars === 0) return
      widget.term.write('', () => {
        if (watch && (core.inputBox.region()?.agent || isAsked())) endStarting('input')
      })
      if (watch.chars < AGENT_QUIET_MIN_CHARS && !watch.reads) return
      clearTimeout(watch.quiet)
      watch.quiet = setTimeout(() => endStarting('quiet'), AGENT_QUIET_MS)
    },
    get active() {
      return watch !== undefined || blank !== undefined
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
