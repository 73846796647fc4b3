import type { LayoutNode, Workspace } from '#shared/window/state'
import { areaBounds } from './area.ts'
import { removeFromAutoGrid } from './auto-grid.ts'
import { buildGrid, isGrid } from './even-grid.ts'
import { layoutMetrics } from './metrics.ts'
import { collectPaneIds, equalizeSizes, removePaneFromLayout } from './split-tree.ts'

/** Whether closing a pane may rebalance the rows; false once the user made a tree that no grid can express. */
const isAutoGrid = (workspace: Pick<Workspace, 'layout' | 'layoutAuto'>): boolean =>
  workspace.layoutAuto !== false && isGrid(workspace.layout)

/** Closing a pane resets every dragged size of the workspace. */
export function closePaneInLayout(
  workspace: Pick<Workspace, 'id' | 'layoutAuto'>,
  tree: LayoutNode | null | undefined,
  id: string,
): LayoutNode | null {
  if (!tree) return null
  const rest = isAutoGrid({ layout: tree, layoutAuto: workspace.layoutAuto })
    ? removeFromAutoGrid(tree, id, areaBounds(workspace.id), layoutMetrics())
    : removePaneFromLayout(tree, id)
  return rest && equalizeSizes(rest)
}

/** Adding a pane lays the whole workspace out anew, the new pane right after the target. */
export function insertEqualGrid(
  workspace: Pick<Workspace, 'id' | 'layout'>,
  id: string,
  target: string | null | undefined,
): LayoutNode {
  const ids = collectPaneIds(workspace.layout).filter((other) => other !== id)
  const at = target ? ids.indexOf(target) : -1
  const order = ids.toSpliced(at < 0 ? ids.length : at + 1, 0, id)
  return buildGrid(order, areaBounds(workspace.id), layoutMetrics()) ?? { type: 'pane', paneId: id }
}
