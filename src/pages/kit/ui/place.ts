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

/** Between a popover and the element that it belongs to. At a point it stands without one. */
const GAP = 6
/** Between a popover and the window's edge. */
const EDGE = 8

/** Below the anchor, or above it when it fits only there; the taller side when it fits on neither. */
export function place(anchor: Box, size: Size, view: Size, align: 'start' | 'end' = 'start'): Place {
  const gap = anchor.bottom > anchor.top ? GAP : 0
  const roomBelow = view.height - EDGE - anchor.bottom - gap
  const roomAbove = anchor.top - gap - EDGE
  const below = size.height <= roomBelow || roomBelow >= roomAbove
  const maxHeight = Math.max(0, below ? roomBelow : roomAbove)
  const wanted = align === 'start' ? anchor.left : anchor.right - size.width
  return {
    left: Math.round(Math.max(EDGE, Math.min(wanted, view.width - size.width - EDGE))),
    top: Math.round(below ? anchor.bottom + gap : anchor.top - gap - Math.min(size.height, maxHeight)),
    maxHeight: Math.floor(maxHeight),
  }
}
