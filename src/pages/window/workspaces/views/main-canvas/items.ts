import {
  type AreaBounds,
  addToAutoGrid,
  buildGrid,
  collectPaneIds,
  computeRects,
  GRID_GAP,
  layoutMetrics,
  type Rect,
  removeFromAutoGrid,
} from '#pages/model/layout'
import type { StoreState } from '#pages/model/workspaces'
import type { LayoutNode, MainCanvasItem, Pane, PaneGeom, Workspace } from '#shared/window/state'

export interface ShownItem {
  workspace: Workspace
  pane: Pane
  geom: PaneGeom
}

/** In auto mode the tree alone places the panes. */
const AUTO_GEOM: PaneGeom = { x: 0, y: 0, w: 0, h: 0, z: 0 }

/** The workspaces of this window. */
export const availableWorkspaces = ({
  workspaces,
  poppedOut,
}: Pick<StoreState, 'workspaces' | 'poppedOut'>): Workspace[] =>
  workspaces.filter(({ id, archived }) => !archived && !poppedOut.includes(id))

/** The panes chosen by hand. One whose workspace is in another window keeps its place for the return. */
export const manualItems = (mainCanvas: readonly MainCanvasItem[], workspaces: readonly Workspace[]): ShownItem[] =>
  mainCanvas.flatMap(({ workspaceId, paneId, geom }) => {
    const workspace = workspaces.find(({ id }) => id === workspaceId)
    const pane = workspace?.panes.find(({ id }) => id === paneId)
    return workspace && pane ? [{ workspace, pane, geom }] : []
  })

export const autoItems = (slots: readonly string[], workspaces: readonly Workspace[]): ShownItem[] =>
  slots.flatMap((paneId) => {
    for (const workspace of workspaces) {
      const pane = workspace.panes.find(({ id }) => id === paneId)
      if (pane) return [{ workspace, pane, geom: AUTO_GEOM }]
    }
    return []
  })

/** The window in front; of several, the last. */
export const topItem = (items: readonly ShownItem[]): ShownItem | undefined =>
  items.reduce<ShownItem | undefined>((top, item) => (top && top.geom.z > item.geom.z ? top : item), undefined)

/** The saved tree of the split form with exactly the panes that are shown. */
export function manualTree(saved: LayoutNode | null, ids: string[], bounds?: AreaBounds): LayoutNode | null {
  const metrics = layoutMetrics()
  const known = collectPaneIds(saved)
  let tree = saved
  for (const id of known) if (!ids.includes(id)) tree = removeFromAutoGrid(tree, id, bounds, metrics)
  for (const id of ids) if (!known.includes(id)) tree = addToAutoGrid(tree, id, null, bounds, metrics)
  return tree ?? buildGrid(ids, bounds, metrics)
}

/** Windows whose middles differ by less stand in one row for the eye. */
const ROW_BAND_PX = 160

/** Even tiles for the windows of the free canvas, in the order in which they are read now. */
export function tiledGeoms(items: readonly ShownItem[], canvas: AreaBounds): Map<string, Rect> {
  const inner = { width: canvas.width - 2 * GRID_GAP, height: canvas.height - 2 * GRID_GAP }
  const order = items
    .map(({ pane, geom: { x, y, w, h } }) => ({
      id: pane.id,
      band: Math.round((y + h / 2) / ROW_BAND_PX),
      middle: x + w / 2,
    }))
    .sort((a, b) => a.band - b.band || a.middle - b.middle)
  const tree = buildGrid(
    order.map(({ id }) => id),
    inner,
    layoutMetrics(),
  )
  const { panes } = computeRects(tree, inner.width, inner.height, GRID_GAP)
  return new Map(panes.map(({ paneId, x, y, w, h }) => [paneId, { x: x + GRID_GAP, y: y + GRID_GAP, w, h }]))
}
