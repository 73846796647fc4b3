import { computeRects, type Rect, type Side } from '#pages/model/layout'
import type { LayoutNode } from '#shared/window/state'

/** Any size will do: only the order of the panes counts. */
const SPACE = 10_000

/** The box as if the side were the right one, so that one rule serves all four. */
function turned({ x, y, w, h }: Rect, side: Side): Rect {
  if (side === 'right') return { x, y, w, h }
  if (side === 'left') return { x: SPACE - x - w, y, w, h }
  if (side === 'bottom') return { x: y, y: x, w: h, h: w }
  return { x: SPACE - y - h, y: x, w: h, h: w }
}

/** The pane that a pane of the tree has on one of its sides: the nearest, then the one beside most of it. */
export function neighbourAt(tree: LayoutNode | null, paneId: string, side: Side): string | undefined {
  const panes = computeRects(tree, SPACE, SPACE, 0).panes.map((pane) => ({ id: pane.paneId, ...turned(pane, side) }))
  const own = panes.find(({ id }) => id === paneId)
  if (!own) return undefined
  const shared = (other: Rect): number => Math.min(own.y + own.h, other.y + other.h) - Math.max(own.y, other.y)
  return panes
    .filter((other) => other.x >= own.x + own.w && shared(other) > 0)
    .sort((a, b) => a.x - b.x || shared(b) - shared(a))[0]?.id
}
