/** The least height in pixels at which a page is worth showing. */
const WEB_MIN_H = 160

type Edges = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

/** The part of a box that its scroller leaves in sight, in whole pixels; nothing when that is too little. */
export function visibleStrip({ left, right, top, bottom }: Edges, scroller: Pick<Edges, 'top' | 'bottom'>) {
  const start = Math.max(top, scroller.top)
  const height = Math.min(bottom, scroller.bottom) - start
  if (right <= left || height < WEB_MIN_H) return
  const { round } = Math
  return { x: round(left), y: round(start), width: round(right - left), height: round(height) }
}

/** The nearest ancestor that scrolls vertically, else the window. */
export function scrollerOf(element: Element): Pick<Edges, 'top' | 'bottom'> {
  for (let parent = element.parentElement; parent; parent = parent.parentElement)
    if (/auto|scroll/.test(getComputedStyle(parent).overflowY)) return parent.getBoundingClientRect()
  return { top: 0, bottom: innerHeight }
}
