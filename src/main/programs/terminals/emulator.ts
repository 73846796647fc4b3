import serialize from '@xterm/addon-serialize'
import unicode11 from '@xterm/addon-unicode11'
import headless, { type ITerminalAddon, type Terminal } from '@xterm/headless'
import { CONPTY_DLL_BUILD, limitOutputCost, speedUpPlainText } from '#shared/programs/terminals'

export const DEFAULT_SIZE = { cols: 120, rows: 30 }

export interface Emulator {
  term: Terminal
  /**
   * Parses synchronously; xterm's public `write` parses later, in time slices that we cannot control. Never throws: the rest
   * of a text that the emulator fails on is lost, and nobody who waits for it has to wait for ever.
   */
  parse(text: string): void
  /** The history lines asked for, the screen and the cursor, without terminal modes. */
  serialize(options: { scrollback: number; excludeAltBuffer: boolean }): string
  /** Has a copy of the screen scroll the same rows: apt keeps its progress below them, and says so only once. */
  scrollMargins(): string
}

interface Line {
  readonly isWrapped: boolean
  /** Three numbers for a cell, its text first. */
  readonly _data: Uint32Array
}

/** What is used of xterm's private core. */
interface EmulatorCore {
  writeSync(text: string): void
  _writeBuffer: { _isSyncWriting: boolean }
  buffers: Record<'normal' | 'alt', { lines: { readonly length: number; get(index: number): Line | undefined } }>
  buffer: { readonly scrollTop: number; readonly scrollBottom: number }
}

/** Of a cell's text; a cell that was never written has none of it. */
const WRITTEN = 0x3fffff
const BLANK = 0x20

export function createEmulator({
  cols,
  rows,
  scrollback,
}: {
  cols: number
  rows: number
  scrollback: number
}): Emulator {
  const term = new headless.Terminal({
    cols,
    rows,
    scrollback,
    allowProposedApi: true,
    logLevel: 'off',
    windowsPty: process.platform === 'win32' ? { backend: 'conpty', buildNumber: CONPTY_DLL_BUILD } : {},
  })
  limitOutputCost(term)
  speedUpPlainText(term)
  // The add-ons are typed for the windowed emulator; they use only what both have.
  const serializer = new serialize.SerializeAddon()
  term.loadAddon(serializer as unknown as ITerminalAddon)
  try {
    term.loadAddon(new unicode11.Unicode11Addon() as unknown as ITerminalAddon)
    term.unicode.activeVersion = '11'
  } catch {} // the emulator keeps its own widths, which differ only for newer Unicode characters
  const { _core: core } = term as unknown as { _core: EmulatorCore }
  let hasFailed = false
  return {
    term,
    parse(text) {
      try {
        core.writeSync(text)
      } catch (error) {
        // Left set, it would have the emulator only collect all further text.
        core._writeBuffer._isSyncWriting = false
        if (!hasFailed) console.error('[mirror] вывод не разобран:', error)
        hasFailed = true
      }
    },
    serialize(options) {
      fillWraps(core)
      const text = withBold(withOwnColours(withoutNoMoves(serializer.serialize({ ...options, excludeModes: true }))))
      return text + cursorColumn(term, options.excludeAltBuffer)
    },
    scrollMargins() {
      const { scrollTop, scrollBottom } = core.buffer
      if (scrollTop === 0 && scrollBottom === term.rows - 1) return ''
      // The sequence itself moves the cursor.
      return `\x1b7\x1b[${scrollTop + 1};${scrollBottom + 1}r\x1b8`
    },
  }
}

/**
 * A line that was made narrower may go on with the gap that a tab has left. The serialiser forgets such a line break: what
 * follows would be written over the row above.
 */
function fillWraps({ buffers }: EmulatorCore): void {
  for (const { lines } of [buffers.normal, buffers.alt]) {
    for (let row = 0; row < lines.length; row++) {
      const line = lines.get(row)
      if (line?.isWrapped && !(line._data[0]! & WRITTEN)) line._data[0]! |= BLANK
    }
  }
}

/** The serialiser also writes moves by 0 columns, which terminals take for 1: a dash of its own would stay in a blank row. */
const withoutNoMoves = (text: string): string => text.replaceAll('\x1b[0C', '').replaceAll('\x1b[0D', '')

/**
 * Behind the normal screen stands the colour in which the program draws now. That of a full-screen program is written as if
 * nothing stood there, and would be drawn in it, down to its blank cells.
 */
const withOwnColours = (text: string): string => text.replace('\x1b[?1049h', '\x1b[0m$&')

/**
 * A sequence that begins bold text (1) and then ends dim text (22). The numbers of a colour before them may be the same, and
 * are skipped.
 */
const BOLD_BEHIND_DIM = /(\x1b\[(?:(?:[34]8;(?:5;\d+|2;\d+;\d+;\d+)|[349]\d|10\d);)*(?:2?7;)?1;(?:\d+;)*22(?:;2?9)?)m/g

/** One code ends dim and bold text. The serialiser begins what is bold, then ends the dim text before it, and both are gone. */
const withBold = (text: string): string => text.replace(BOLD_BEHIND_DIM, '$1;1m')

/** The serialiser counts its way back to the cursor from the last text, and is one column off where that fills its row. */
function cursorColumn({ buffer, cols }: Terminal, excludeAltBuffer: boolean): string {
  const { cursorX } = excludeAltBuffer ? buffer.normal : buffer.active
  return cursorX < cols ? `\x1b[${cursorX + 1}G` : ''
}

/** The visible rows of the screen that shows, without trailing blanks. */
export const screenRows = (term: Terminal, buffer = term.buffer.active): string[] => lastRows(buffer, term.rows)

const lastRows = (buffer: Terminal['buffer']['active'], count: number): string[] =>
  Array.from(
    { length: Math.min(count, buffer.length) },
    (_, row) =>
      buffer
        .getLine(Math.max(0, buffer.length - count) + row)
        ?.translateToString(true)
        .trimEnd() ?? '',
  )

/** The last lines that are not blank at the end, each whole, however many rows it takes. */
export function lastLines(term: Terminal, count: number): string[] {
  const buffer = term.buffer.active
  const lines: string[] = []
  let below = ''
  for (let row = buffer.length - 1; row >= 0 && lines.length < count; row--) {
    const line = buffer.getLine(row)
    const text = (line?.translateToString(!below) ?? '') + below
    below = line?.isWrapped ? text : ''
    if (!line?.isWrapped && (text.trim() || lines.length > 0)) lines.unshift(text.trimEnd())
  }
  return lines
}

/** The same rows with blanks in place of dim text, which programs use for hints. */
export function undimmedRows(term: Terminal): string[] {
  const buffer = term.buffer.active
  return Array.from({ length: term.rows }, (_, row) => {
    const line = buffer.getLine(buffer.baseY + row)
    let text = ''
    for (let column = 0; column < term.cols; column++) {
      const cell = line?.getCell(column)
      if (!cell?.getWidth()) continue
      // A program that draws its own cursor shows the first letter of a hint inverse, not dim.
      const hint = cell.isDim() || (cell.isInverse() && line?.getCell(column + cell.getWidth())?.isDim())
      text += (!hint && cell.getChars()) || ' '
    }
    return text.trimEnd()
  })
}

/** The visible rows up to the cursor. Behind it shells show suggestions, and some a second prompt at the right edge. */
export function rowsToCursor({ buffer }: Terminal): string[] {
  const { baseY, cursorX, cursorY } = buffer.active
  return Array.from({ length: cursorY + 1 }, (_, row) => {
    const end = row === cursorY ? cursorX : undefined
    return buffer.active.getLine(baseY + row)?.translateToString(true, 0, end) ?? ''
  })
}

/**
 * Tells whether anything changed that a saved history would show: size, length and last rows of the normal screen.
 * Cursor, title and full-screen programs change none of it. The rows above the visible ones count, since a full history
 * keeps its length and a cleared screen looks like the last one.
 */
export function fingerprint(term: Terminal): string {
  const { normal } = term.buffer
  return `${term.cols}x${term.rows}:${normal.length}:${normal.baseY}:${hashRows(lastRows(normal, 2 * term.rows))}`
}

/** 32-bit FNV-1a over the rows, each closed by a line feed. */
function hashRows(rows: readonly string[]): number {
  let hash = 2166136261
  for (const row of rows) {
    for (let index = 0; index < row.length; index++) hash = Math.imul(hash ^ row.charCodeAt(index), 16777619)
    hash = Math.imul(hash ^ 10, 16777619)
  }
  return hash >>> 0
}
