/** Browsers give a page 16 GPU contexts and then take the oldest away; the rest is for images and pages. */
export const GL_MAX = 12
/** A terminal hidden for so long gives its context back. */
export const GL_RELEASE_MS = 15_000

/** A terminal that owns a GPU context. */
export interface GpuSlot {
  visible: boolean
  /** When the terminal was last hidden, on the page's monotonic clock. */
  hiddenAt: number
  /** Gives the context back and leaves `liveSlots`. */
  release(): void
}

export const liveSlots = new Set<GpuSlot>()

/** Makes room for one more context, if need be at the cost of the terminal hidden longest. */
export function freeSlot(): boolean {
  if (liveSlots.size < GL_MAX) return true
  let oldest: GpuSlot | undefined
  for (const slot of liveSlots) {
    if (!slot.visible && (!oldest || slot.hiddenAt < oldest.hiddenAt)) oldest = slot
  }
  oldest?.release()
  return liveSlots.size < GL_MAX
}

/** Only renderers that draw on a canvas keep box-drawing characters joined across a larger line height. */
export function pickLineHeight(renderer: string, canvasLoaded: boolean, gpuActive?: boolean): number {
  if (renderer === 'dom') return 1
  if (renderer === 'canvas') return canvasLoaded ? 1.2 : 1
  return gpuActive === false ? 1 : 1.2
}
