import {
  areaBounds,
  geomsFromLayout,
  layoutMetrics,
  normalizeLayout,
  placeCanvasPane,
  type Rect,
  type Size,
  seedRect,
} from '#pages/model/layout'
import type { MainCanvasItem, Pane, PaneGeom, Workspace } from '#shared/window/state'
import { cleanCodexPaneTitle, codexTitleFor } from './titles.ts'

/** Panes without a canvas window get one in a cascade, in front of those before them. */
function ensureGeoms(panes: readonly Pane[]): (Pane & { geom: PaneGeom })[] {
  let top = 0
  return panes.map((pane, i) => {
    const geom = pane.geom ?? { ...seedRect(i), z: top + 1 }
    top = Math.max(top, geom.z)
    return pane.geom ? (pane as Pane & { geom: PaneGeom }) : { ...pane, geom }
  })
}

function withCodexTitle(pane: Pane, workspaceName: string): Pane {
  if (pane.agent !== 'codex' || pane.titleLocked) return pane
  const title = cleanCodexPaneTitle(pane.title ?? '') ?? codexTitleFor(workspaceName)
  return title === pane.title ? pane : { ...pane, title }
}

/** What every workspace passes on its way into a window, from the file or from another window. */
export function normalizeWorkspaces(list: readonly Workspace[] | null | undefined): Workspace[] {
  return (list ?? []).map((workspace) => ({
    ...workspace,
    panes: ensureGeoms(workspace.panes).map((pane) => withCodexTitle(pane, workspace.name)),
    layoutMode: workspace.layoutMode ?? 'split',
    layout: normalizeLayout(
      workspace.layout,
      workspace.panes.map((pane) => pane.id),
      areaBounds(workspace.id),
      layoutMetrics(),
    ),
  }))
}

/** The canvas window of a pane that is about to join the workspace. */
export function newPaneGeom(workspace: Workspace, size?: Size): PaneGeom {
  const panes = ensureGeoms(workspace.panes)
  const anchor = panes.find((pane) => pane.id === workspace.activePaneId)?.geom
  return placeCanvasPane(
    panes.map((pane) => pane.geom),
    size,
    areaBounds(workspace.id),
    anchor,
    layoutMetrics(),
  )
}

/** Until the user moves a window by hand, the canvas follows the tiles of the split tree. */
export function syncTiledCanvas(workspace: Workspace): Workspace {
  if (workspace.layoutMode !== 'canvas' || workspace.canvasArranged !== false) return workspace
  const tiles = geomsFromLayout(workspace.layout, areaBounds(workspace.id))
  return tiles ? withGeoms(workspace, tiles) : workspace
}

const sameGeom = (a: PaneGeom | undefined, b: PaneGeom): boolean => !!a && sameRect(a, b) && a.z === b.z

export const sameRect = (a: Rect, b: Rect): boolean => a.x === b.x && a.y === b.y && a.w === b.w && a.h === b.h

/** Moves canvas windows to the given places; panes that already stand there stay the same objects. */
export function withGeoms(workspace: Workspace, geoms: ReadonlyMap<string, PaneGeom>): Workspace {
  const panes = workspace.panes.map((pane) => {
    const geom = geoms.get(pane.id)
    return geom && !sameGeom(pane.geom, geom) ? { ...pane, geom } : pane
  })
  return panes.every((pane, i) => pane === workspace.panes[i]) ? workspace : { ...workspace, panes }
}

export const pruneMainCanvas = (
  items: readonly MainCanvasItem[] | null | undefined,
  workspaces: readonly Workspace[],
): MainCanvasItem[] =>
  (items ?? []).filter((item) =>
    workspaces.some(
      ({ id, archived, panes }) =>
        id === item.workspaceId && !archived && panes.some((pane) => pane.id === item.paneId),
    ),
  )
