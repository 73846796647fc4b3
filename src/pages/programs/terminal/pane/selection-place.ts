import type { Terminal } from '@xterm/xterm'

/**
 * A new width wraps the lines anew, but the widget leaves the selection at its rows and columns: copying would take
 * whatever text is there now. Returns what moves it back to its own text after the resize.
 */
export function holdSelection(term: Terminal): () => void {
  const { active } = term.buffer
  const selected = active.type === 'normal' ? term.getSelectionPosition() : undefined
  if (!selected) return () => {}
  // A selection that the widget gets by its length ends before a line's end, not behind it.
  const text = () => term.getSelection().trimEnd()
  const before = text()
  const corners = [selected.start, selected.end].map(({ x, y }) => {
    let first = y
    while (first > 0 && active.getLine(first)?.isWrapped) first--
    return { line: term.registerMarker(first - active.baseY - active.cursorY), offset: (y - first) * term.cols + x }
  })
  return () => {
    const [from = 0, to = 0] = corners.map(({ line, offset }) => line.line * term.cols + offset)
    for (const { line } of corners) line.dispose()
    if (from >= 0) term.select(from % term.cols, Math.floor(from / term.cols), to - from)
    // The selection's start may have left the history, and a block or wide characters may wrap differently.
    if (from < 0 || text() !== before) term.clearSelection()
  }
}
