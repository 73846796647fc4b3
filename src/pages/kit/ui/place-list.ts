import type { CSSProperties } from 'react'

interface Size {
  width: number
  height: number
}

type Box = Pick<DOMRect, 'left' | 'top' | 'bottom' | 'width'>

/** Between the list and its button. */
const GAP = 6
/** Between the list and the window's side. */
const EDGE = 8
/** What the longest list leaves free, the gap included. */
const SPARE_HEIGHT = 16
const LEAST_WIDTH = 200
const MOST_WIDTH = 320
/** With less room than this below the button, the list opens to the side that has more. */
const ENOUGH_HEIGHT = 240

/** Where a drop-down list lies that belongs to a button. */
export function placeList(button: Box, view: Size): CSSProperties {
  const below = view.height - button.bottom
  const minWidth = Math.max(button.width, LEAST_WIDTH)
  const across = {
    left: Math.min(button.left, view.width - minWidth - EDGE),
    minWidth,
    maxWidth: Math.max(button.width, MOST_WIDTH),
  }
  return below < ENOUGH_HEIGHT && button.top > below
    ? { ...across, bottom: view.height - button.top + GAP, maxHeight: button.top - SPARE_HEIGHT }
    : { ...across, top: button.bottom + GAP, maxHeight: below - SPARE_HEIGHT }
}
