import type { Terminal } from '@xterm/xterm'
import { groupAt, readRows } from '../links/rows.ts'
import type { PaneCore } from './core.ts'

export interface Found {
  /** From 1; 0 without a match. */
  active: number
  total: number
  /** A full-screen program has the terminal: what it has shown before is not here. */
  onlyScreen: boolean
}

/** Where the next match is looked for, from the selected one on. */
export type SearchStep = 'here' | 'up' | 'down'

export interface Search {
  /** Opens the bar, or gives it the keyboard again. */
  open(): void
  /** Selects a match and brings it into view. */
  find(text: string, step: SearchStep): Found
  close(): void
}

interface Match {
  /** The first row of the line in the buffer, which may have wrapped. */
  line: number
  at: number
}

/** So many rows lie behind the bar. */
const BAR_ROWS = 2

/** All places of the text on the screen and in the history, in any case. */
function matchesOf({ buffer: { active } }: Terminal, text: string): Match[] {
  const sought = text.toLowerCase()
  const found: Match[] = []
  let line = 0
  let content = ''
  const look = () => {
    for (let at = content.indexOf(sought); at >= 0; at = content.indexOf(sought, at + sought.length)) {
      found.push({ line, at })
    }
  }
  for (let y = 0; y < active.length; y++) {
    const row = active.getLine(y)
    if (!row?.isWrapped) {
      look()
      line = y
      content = ''
    }
    content += row?.translateToString().toLowerCase() ?? ''
  }
  look()
  return found
}

/** The cells of a match, counted from the start of the buffer. */
function cellsOf(term: Terminal, { line, at }: Match, length: number): { from: number; to: number } {
  // Each character may take two cells.
  const { ys, xs, ws } = readRows(term, line, line + Math.ceil((2 * (at + length)) / term.cols))
  const last = at + length - 1
  const cell = (index: number) => (ys[index] ?? line) * term.cols + (xs[index] ?? 0)
  return { from: cell(at), to: cell(last) + (ws[last] ?? 1) }
}

/** Finds text in what the terminal has printed. */
export function createSearch(core: PaneCore): Search {
  const { host, signal, widget, page, inputBox } = core
  const { term } = widget
  let asked = 0
  let isMarked = false

  /** The user has selected nothing: Ctrl+C is to stop his program, and the right button to paste. */
  function unmark() {
    if (isMarked) term.clearSelection()
    isMarked = false
  }
  host.addEventListener('pointerdown', unmark, { capture: true, signal })
  host.addEventListener('keydown', unmark, { capture: true, signal })

  /** By the selection, which moves along with its text when the terminal forgets its first lines. */
  function place(): Match {
    const start = term.getSelectionPosition()?.start
    if (!start) return { line: term.buffer.active.viewportY + term.rows, at: 0 }
    const line = groupAt(term, start.y, start.y).from
    const { ys, xs } = readRows(term, line, start.y)
    return { line, at: ys.filter((y, index) => y < start.y || (xs[index] ?? 0) < start.x).length }
  }

  function choose(matches: readonly Match[], step: SearchStep): number {
    const here = place()
    const way = ({ line, at }: Match) => Math.sign(line - here.line || at - here.at)
    if (step === 'down')
      return Math.max(
        0,
        matches.findIndex((match) => way(match) > 0),
      )
    const index = matches.findLastIndex((match) => way(match) < (step === 'here' ? 1 : 0))
    return index >= 0 ? index : matches.length - 1
  }

  return {
    open() {
      asked++
      page.show({ finding: asked })
    },
    find(text, step) {
      const onlyScreen = term.buffer.active.type === 'alternate'
      const matches = text ? matchesOf(term, text) : []
      const chosen = choose(matches, step)
      const match = matches[chosen]
      if (!match) {
        term.clearSelection()
        return { active: 0, total: 0, onlyScreen }
      }
      const { from, to } = cellsOf(term, match, text.length)
      const row = Math.floor(from / term.cols)
      term.select(from % term.cols, row, to - from)
      isMarked = true
      const { viewportY } = term.buffer.active
      if (row < viewportY + BAR_ROWS || row >= viewportY + term.rows)
        term.scrollToLine(Math.max(0, row - (term.rows >> 1)))
      return { active: chosen + 1, total: matches.length, onlyScreen }
    },
    close() {
      asked = 0
      page.show({ finding: 0 })
      // The next letter would take the place of a selected part of the input line.
      if (inputBox.selectionSpan()) term.clearSelection()
      term.focus()
    },
  }
}
