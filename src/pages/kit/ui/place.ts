interface Size {
  width: number
  height: number
}

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

export interface Place {
  left: number
  top: number
  maxHeight: number
}

/** Between a popover and its anchor. */
const GAP = 4
/** Between a popover and the window's edge. */
const EDGE = 8

/** Below the anchor, or above it when it fits only there; the taller side when it fits on neither. */
export function place(anchor: Box, size: Size, view: Size, align: 'start' | 'end' = 'start'): Place {
  const roomBelow = view.height - EDGE - anchor.bottom - GAP
  const roomAbove = anchor.top - GAP - EDGE
  const below = size.height <= roomBelow || roomBelow >= roomAbove
  const maxHeight = Math.max(0, below ? roomBelow : roomAbove)
  const wanted = align === 'start' ? anchor.left : anchor.right - size.width
  return {
    left: Math.round(Math.max(EDGE, Math.min(wanted, view.width - size.width - EDGE))),
    top: Math.round(below ? anchor.bottom + GAP : anchor.top - GAP - Math.min(size.height, maxHeight)),
    maxHeight: Math.floor(maxHeight),
  }
}
