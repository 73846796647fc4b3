import type { LayoutNode } from '#shared/window/state'
import { addToAutoGrid } from './auto-grid.ts'
import { buildGrid, equalShares, gridRows, isGrid } from './even-grid.ts'
import type { AreaBounds, TermMetrics } from './metrics.ts'
import { appendPane, collectPaneIds, removePaneFromLayout } from './split-tree.ts'

/** Heights this close to the former proportions were written by the former grid, not dragged by hand. */
const SAME_HEIGHT = 0.000001

/** Grids once had rows as high as their pane counts; such a grid gets equal rows. */
export function migrateGridHeights(tree: LayoutNode | null | undefined): LayoutNode | null {
  if (!tree || tree.type === 'pane' || tree.direction !== 'column') return tree ?? null
  const counts = gridRows(tree)?.map((row) => row.length)
  if (!counts || counts.length < 2 || counts.every((count) => count === counts[0])) return tree
  const all = counts.reduce((a, b) => a + b, 0)
  const former =
    tree.sizes.length === counts.length &&
    counts.every((count, i) => Math.abs(tree.sizes[i]! - count / all) <= SAME_HEIGHT)
  return former ? { ...tree, sizes: equalShares(counts.length) } : tree
}

/** Whether a stored value has the form of a split tree. A damaged tree must not keep the window from loading. */
export function isLayoutNode(value: unknown): value is LayoutNode {
  if (typeof value !== 'object' || value === null) return false
  const node = value as Partial<Record<string, unknown>>
  if (node.type === 'pane') return typeof node.paneId === 'string'
  return (
    node.type === 'split' &&
    typeof node.id === 'string' &&
    (node.direction === 'row' || node.direction === 'column') &&
    Array.isArray(node.sizes) &&
    Array.isArray(node.children) &&
    node.children.length > 0 &&
    node.children.every(isLayoutNode)
  )
}

/** Makes a stored tree hold exactly the given panes, and leaves sizes that the user set alone. */
export function normalizeLayout(
  tree: LayoutNode | null | undefined,
  ids: string[],
  b?: AreaBounds | null,
  m?: TermMetrics,
): LayoutNode | null {
  if (ids.length === 0) return null
  if (!isLayoutNode(tree)) return buildGrid(ids, b, m)
  const wanted = new Set(ids)
  const seen = new Set<string>()
  let next: LayoutNode | null = tree
  for (const id of collectPaneIds(tree)) {
    if (next && (!wanted.has(id) || seen.has(id))) next = removePaneFromLayout(next, id)
    seen.add(id)
  }
  next = migrateGridHeights(next)
  const held = new Set(collectPaneIds(next))
  for (const id of ids) {
    if (!held.has(id)) next = isGrid(next) ? addToAutoGrid(next, id, undefined, b, m) : appendPane(next, id, 'row')
  }
  return next
}
