import type { Terminal } from '@xterm/xterm'

/** Programs that draw their screen anew after a resize have done so by then, also on a busy machine. */
const REDRAWN_MS = 3000
/** From a piece of output to the look at the selected text: the rest of the screen comes right after it. */
const FRAME_MS = 150

export interface SelectionPlace {
  /** Before a resize. Returns what moves the selection back to its own text after it. */
  hold(): () => void
  dispose(): void
}

/**
 * A new size wraps the lines anew, and some programs then draw their whole screen again, but the widget leaves the
 * selection at its rows and columns: copying would take whatever text is there now. The selection follows its text, and
 * ends where that is gone.
 */
export function selectionPlace(term: Terminal): SelectionPlace {
  /** The selection since the last resize, while the program may still draw. */
  let watched: { text: string; place: string; stop(): void } | undefined
  // A selection that the widget gets by its length ends before a line's end, not behind it.
  const text = () => term.getSelection().trimEnd()
  const place = () => JSON.stringify(term.getSelectionPosition())

  /** False when the selection lies on other text than before. */
  const check = (): boolean => {
    if (!watched || watched.place !== place() || watched.text === text()) return true
    term.clearSelection()
    return false
  }

  const watch = (before: string) => {
    const end = performance.now() + REDRAWN_MS
    let timer: ReturnType<typeof setTimeout> | undefined
    const parsed = term.onWriteParsed(() => {
      timer ??= setTimeout(() => {
        timer = undefined
        if (!check() || performance.now() > end) watched?.stop()
      }, FRAME_MS)
    })
    watched = {
      text: before,
      place: place(),
      stop() {
        clearTimeout(timer)
        parsed.dispose()
        watched = undefined
      },
    }
  }

  return {
    hold() {
      const stands = check()
      const { buffer } = term
      const selected = stands ? term.getSelectionPosition() : undefined
      watched?.stop()
      if (!selected) return () => {}
      const before = text()
      const { active } = buffer
      // Full-screen programs have no lines that would wrap.
      const corners =
        active.type === 'normal'
          ? [selected.start, selected.end].map(({ x, y }) => {
              let first = y
              while (first > 0 && active.getLine(first)?.isWrapped) first--
              const line = term.registerMarker(first - active.baseY - active.cursorY)
              return { line, offset: (y - first) * term.cols + x }
            })
          : []
      return () => {
        if (corners.length > 0) {
          const [from = 0, to = 0] = corners.map(({ line, offset }) => line.line * term.cols + offset)
          for (const { line } of corners) line.dispose()
          if (from >= 0) term.select(from % term.cols, Math.floor(from / term.cols), to - from)
          else term.clearSelection()
        }
        // A block or wide characters may wrap differently.
        if (text() === before) watch(before)
        else term.clearSelection()
      }
    },
    dispose: () => watched?.stop(),
  }
}
