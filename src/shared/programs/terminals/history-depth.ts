/** What windowed and headless emulators have in common. */
interface ScrollingTerminal {
  readonly buffer: { readonly normal: { readonly baseY: number } }
  options: { scrollback?: number }
}

/**
 * For a terminal that has printed already. At a smaller depth the emulator would drop at once what lies above it, and no
 * larger one brings that back: the user may be on his way to another number. So new lines take the place of the oldest.
 */
export function changeHistoryDepth(term: ScrollingTerminal, lines: number): void {
  term.options.scrollback = Math.max(lines, term.buffer.normal.baseY)
}
