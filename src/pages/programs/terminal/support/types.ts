export interface Ended {
  dispose(): void
}

export interface InputDragOptions {
  sourcePaneId: string
  text: string
  x: number
  y: number
  canDrop(paneId: string): boolean
  onDrop(paneId: string, copy: boolean): void
  onEnd?(): void
}

// ── Links ──

export interface DocWatcher extends Ended {
  feed(output: string): void
}

// ── Display ──

export interface WebglController extends Ended {
  setVisible(visible: boolean): void
  /** The terminal owns a GPU context now. */
  active(): boolean
}

/** Writes and resizes that leave the user's scroll position alone. */
export interface TerminalViewport extends Ended {
  write(data: string, done?: () => void): void
  fit(resize: () => void): void
}

export type ImageHit = { blob: Blob } | { canvas: HTMLCanvasElement }

export interface TerminalImages extends Ended {
  imageAt(clientX: number, clientY: number): ImageHit | undefined
}
