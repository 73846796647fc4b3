import type { LayoutNode, LayoutSplit } from '#shared/window/state'
import type { AreaBounds, Rect } from './metrics.ts'
import { fractions } from './split-tree.ts'

/** For a layout that no window shows. */
const UNIT: AreaBounds = { width: 1000, height: 1000 }

export interface PaneRect extends Rect {
  paneId: string
}

export interface ResizerId {
  /** The split's id, a colon and the bar's index. */
  id: string
  /** "x": an upright bar, dragged sideways. */
  axis: 'x' | 'y'
}

/** The bar between child `index` of a split and the next one. */
export interface SplitResizer extends ResizerId, Rect {
  splitId: string
  index: number
  /** What the split's children share along its axis, in px. */
  flexSpace: number
  sizes: number[]
}

export interface SplitRects {
  panes: PaneRect[]
  resizers: SplitResizer[]
}

const barOf = (split: LayoutSplit, index: number): ResizerId => ({
  id: `${split.id}:${index}`,
  axis: split.direction === 'row' ? 'x' : 'y',
})

/** Panes in reading order, and the bars between them, of a tree laid out over an area. */
export function computeRects(
  tree: LayoutNode | null | undefined,
  width: number,
  height: number,
  gap: number,
): SplitRects {
  const out: SplitRects = { panes: [], resizers: [] }
  if (tree && width > 0 && height > 0) place(tree, { x: 0, y: 0, w: width, h: height }, gap, out)
  return out
}

function place(node: LayoutNode, area: Rect, gap: number, out: SplitRects): void {
  if (node.type === 'pane') {
    out.panes.push({ paneId: node.paneId, ...area })
    return
  }
  const row = node.direction === 'row'
  const last = node.children.length - 1
  const flexSpace = Math.max(0, (row ? area.w : area.h) - gap * last)
  const shares = fractions(node)
  // Edges come from the exact running position, so that rounding errors don't add up along the split.
  let start = row ? area.x : area.y
  node.children.forEach((child, index) => {
    const end = start + flexSpace * shares[index]!
    const from = Math.round(start)
    const to = Math.max(from, Math.round(end))
    place(child, row ? { ...area, x: from, w: to - from } : { ...area, y: from, h: to - from }, gap, out)
    if (index < last) {
      const bar = row ? { ...area, x: to, w: gap } : { ...area, y: to, h: gap }
      out.resizers.push({ ...barOf(node, index), ...bar, splitId: node.id, index, flexSpace, sizes: node.sizes })
    }
    start = end + gap
  })
}

/** The pane that lies where another one had its middle before the layout changed. */
export function paneInPlaceOf(
  paneId: string,
  before: LayoutNode | null | undefined,
  after: LayoutNode | null | undefined,
  { width, height }: AreaBounds = UNIT,
): string | undefined {
  const left = computeRects(before, width, height, 0).panes.find((pane) => pane.paneId === paneId)
  const { panes } = computeRects(after, width, height, 0)
  if (!left) return panes[0]?.paneId
  const [x, y] = [left.x + left.w / 2, left.y + left.h / 2]
  return panes.findLast((pane) => pane.x <= x && pane.y <= y)?.paneId
}

/** The bars of a tree without their places, in the order in which the views draw them. */
export function collectResizers(node: LayoutNode | null | undefined): ResizerId[] {
  if (!node || node.type === 'pane') return []
  const own = node.children.slice(1).map((_, index) => barOf(node, index))
  return own.concat(node.children.flatMap(collectResizers))
}

/**
 * Moves the bar after child `index` by a signed share of the split's space. The children ahead of the bar
 * give room, the nearest first, and none goes below the least share.
 */
export function resizeSplit(sizes: readonly number[], index: number, delta: number, minFrac: number): number[] {
  const next = [...sizes]
  if (!Number.isFinite(delta) || delta === 0 || index < 0 || index + 1 >= sizes.length) return next
  const grower = delta > 0 ? index : index + 1
  const step = Math.sign(delta)
  const wanted = Math.abs(delta)
  let given = 0
  for (let donor = grower + step; donor >= 0 && donor < next.length && given < wanted; donor += step) {
    const gift = Math.min(wanted - given, Math.max(0, next[donor]! - minFrac))
    next[donor]! -= gift
    given += gift
  }
  next[grower]! += given
  return next
}

/** A bar's box as measured on the page, relative to the split view. */
export interface ResizerStrip {
  axis: 'x' | 'y'
  left: number
  top: number
  right: number
  bottom: number
}

/** A point where bars of both axes meet, with the places of those bars in the strip list. */
export interface SplitCorner {
  x: number
  y: number
  strips: number[]
}

/** Bars this close count as meeting: their edges are measured in fractions of a pixel. */
const TOUCH = 3
/** Meeting points this close are one corner, such as the middle of a grid of two rows. */
const MERGE = 6

const meet = (v: ResizerStrip, h: ResizerStrip): boolean =>
  h.right >= v.left - TOUCH && h.left <= v.right + TOUCH && v.bottom >= h.top - TOUCH && v.top <= h.bottom + TOUCH

export function findCorners(strips: readonly ResizerStrip[]): SplitCorner[] {
  const corners: SplitCorner[] = []
  strips.forEach((v, vi) => {
    if (v.axis !== 'x') return
    strips.forEach((h, hi) => {
      if (h.axis !== 'y' || !meet(v, h)) return
      const x = (v.left + v.right) / 2
      const y = (h.top + h.bottom) / 2
      const near = corners.find((corner) => Math.abs(corner.x - x) <= MERGE && Math.abs(corner.y - y) <= MERGE)
      if (!near) corners.push({ x, y, strips: [vi, hi] })
      else for (const index of [vi, hi]) if (!near.strips.includes(index)) near.strips.push(index)
    })
  })
  return corners
}
