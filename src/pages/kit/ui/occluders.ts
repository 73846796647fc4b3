import { useEffect } from 'react'
import { create } from 'zustand'

interface OverlayState {
  /** How much lies over the page; web views of browser panes are off the screen while it is above 0. */
  count: number
  /** Grows with every change of an occluding area, so that browser panes look again. */
  areaTick: number
  push(): void
  pop(): void
}

/** Web views lie above the page and would cover its menus and dialogs. */
export const useOverlayStore = create<OverlayState>()((set) => ({
  count: 0,
  areaTick: 0,
  push: () => set(({ count }) => ({ count: count + 1 })),
  pop: () => set(({ count }) => ({ count: Math.max(0, count - 1) })),
}))

/** The returned release counts once, however often it is called. */
export function pushOccluder(): () => void {
  const { push, pop } = useOverlayStore.getState()
  let held = true
  push()
  return () => {
    if (held) pop()
    held = false
  }
}

export function useOccluder(active = true): void {
  useEffect(() => (active ? pushOccluder() : undefined), [active])
}

export const useOccluded = (): boolean => useOverlayStore(({ count }) => count > 0)

/** A web view this close to a floating element hides too: their frames are not moved in the same moment. */
const AREA_PAD = 24
const areas = new Set<Element>()
const areasChanged = () => useOverlayStore.setState(({ areaTick }) => ({ areaTick: areaTick + 1 }))

/** For an element that floats over a part of a view, below the web pages. What floats over the whole window needs none. */
export function occluderArea(element: Element | null): () => void {
  if (!element) return () => {}
  const sizes = new ResizeObserver(areasChanged)
  areas.add(element)
  sizes.observe(element)
  areasChanged()
  return () => {
    sizes.disconnect()
    if (areas.delete(element)) areasChanged()
  }
}

export function areaCovers({ left, top, right, bottom }: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>): boolean {
  return [...areas].some((element) => {
    const area = element.getBoundingClientRect()
    if (area.width <= 0 || area.height <= 0) return false
    const beside = area.left - AREA_PAD >= right || area.right + AREA_PAD <= left
    return !beside && area.top - AREA_PAD < bottom && area.bottom + AREA_PAD > top
  })
}
