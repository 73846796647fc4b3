type Edges = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

export interface Clip {
  box: Edges
  x: boolean
  y: boolean
}

export const hasArea = ({ left, top, right, bottom }: Edges): boolean => right > left && bottom > top

/** Empty, at its clipped corner, when nothing of it is left. */
export function clipBox({ left, top, right, bottom }: Edges, clips: readonly Clip[]): Edges {
  for (const { box, x, y } of clips) {
    if (x) [left, right] = [Math.max(left, box.left), Math.min(right, box.right)]
    if (y) [top, bottom] = [Math.max(top, box.top), Math.min(bottom, box.bottom)]
  }
  const clipped = { left, top, right, bottom }
  return hasArea(clipped) ? clipped : { left, top, right: left, bottom: top }
}

/** Up to the document's root element, without it. */
export function* ancestorsOf(element: Element): Generator<HTMLElement> {
  for (let parent = element.parentElement; parent?.parentElement; parent = parent.parentElement) yield parent
}

export function visibleHoleBox(hole: Element): Edges {
  const clips = [...ancestorsOf(hole)].flatMap((ancestor) => {
    const { overflowX, overflowY } = getComputedStyle(ancestor)
    const [x, y] = [overflowX !== 'visible', overflowY !== 'visible']
    return x || y ? { box: ancestor.getBoundingClientRect(), x, y } : []
  })
  return clipBox(hole.getBoundingClientRect(), clips)
}

const levelOf = (element: Element) => Number(getComputedStyle(element).zIndex) || 0

/** Whether another window of the canvas lies over the hole. */
export function browserCoveredByPane(hole: Element): boolean {
  const own = hole.closest('.pane-window')
  if (!own?.parentElement) return false
  const windows = [...own.parentElement.children].filter((child) => child.matches('.pane-window'))
  const box = hole.getBoundingClientRect()
  return windows.some(
    (other, place) =>
      (levelOf(other) - levelOf(own) || place - windows.indexOf(own)) > 0 &&
      getComputedStyle(other).visibility !== 'hidden' &&
      hasArea(clipBox(box, [{ box: other.getBoundingClientRect(), x: true, y: true }])),
  )
}
