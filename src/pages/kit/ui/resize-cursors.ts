/** By the edge or corner of a rectangle that the pointer can take hold of. */
export const RESIZE_CURSORS = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
} as const

export type ResizeHandle = keyof typeof RESIZE_CURSORS
