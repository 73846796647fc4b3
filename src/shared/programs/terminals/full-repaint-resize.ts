interface Marker {
  readonly line: number
  dispose(): void
}

/** What windowed and headless emulators have in common. */
export interface ResizableTerminal {
  readonly cols: number
  readonly rows: number
  readonly buffer: { readonly active: { readonly type: 'normal' | 'alternate' } }
  options: { windowsPty?: { backend?: 'conpty' | 'winpty'; buildNumber?: number } }
  registerMarker(cursorYOffset?: number): Marker | undefined
  resize(cols: number, rows: number): void
}

/** The emulator's own buffer: the cursor in the screen, and the lines above the screen. */
interface InnerBuffer {
  x: number
  y: number
  ybase: number
}

/**
 * The build of the pseudo-console library that the application ships; an emulator that knows it rewraps lines
 * itself on a resize, which that console leaves to it.
 */
export const CONPTY_DLL_BUILD = 22621

/**
 * Resizes a terminal whose program redraws its whole screen in the normal buffer after a size change. A plain
 * resize adds blank rows below the cursor when the screen grows, so the redrawn screen would leave a copy of
 * itself in the history each time. With the cursor on the last row the screen grows into the history instead.
 */
export function resizeForFullRepaint(term: ResizableTerminal, cols: number, rows: number): void {
  const inner = innerBuffer(term)
  // A screen that shrinks by more rows than lie above the cursor would lose the cursor's own line. Where the program has
  // ended or never started, nobody would draw the shell's prompt again.
  if (!inner || inner.y < term.rows - rows || term.buffer.active.type !== 'normal' || term.rows < 1) {
    term.resize(cols, rows)
    return
  }
  const marker = term.registerMarker(0)
  const column = inner.x
  const line = inner.ybase + inner.y
  const { windowsPty } = term.options
  inner.y = term.rows - 1
  // In the mode for the Windows console blank rows are always added below.
  term.options.windowsPty = {}
  try {
    term.resize(cols, rows)
  } finally {
    term.options.windowsPty = windowsPty
    const cursorLine = marker && marker.line >= 0 ? marker.line : line
    marker?.dispose()
    inner.y = clamp(cursorLine - inner.ybase, term.rows - 1)
    inner.x = clamp(column, term.cols - 1)
  }
}

const clamp = (value: number, max: number): number => Math.max(0, Math.min(value, max))

function innerBuffer(term: ResizableTerminal): InnerBuffer | undefined {
  const inner = (term as { _core?: { buffer?: Partial<InnerBuffer> } })._core?.buffer
  const reachable = [inner?.x, inner?.y, inner?.ybase].every((value) => typeof value === 'number')
  return reachable ? (inner as InnerBuffer) : undefined
}
