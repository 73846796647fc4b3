import { commonTable, record } from '#pages/kit/system'
import {
  areaBounds,
  buildGrid,
  collectPaneIds,
  type DropPlace,
  geomsFromLayout,
  layoutMetrics,
  movePane,
  updateSplitSizes,
} from '#pages/model/layout'
import { patchPane, sameRect, syncTiledCanvas, withGeoms } from '#pages/model/records'
import { programCan } from '#shared/programs/harness'
import { DEFAULT_H, DEFAULT_W, type Pane, type PaneGeom, type Workspace } from '#shared/window/state'
import { changeWorkspace, type GetStore, type SetStore, workspaceById } from './state.ts'

export interface ArrangeActions {
  setActivePane(workspaceId: string, paneId: string): void
  toggleMaximizedPane(workspaceId: string, paneId: string): void
  /** What the user arranges stays so when panes close. */
  movePane(workspaceId: string, paneId: string, targetId: string, place: DropPlace): void
  /** Lays all panes out again as an even grid. */
  fitWorkspacePanes(workspaceId: string): void
  /** Fits a canvas that follows the tiles to its new size. */
  refitTiledCanvas(workspaceId: string): void
  /** For every step of a gesture; the gesture's end calls `persist`, as for the next two. */
  setPaneGeom(workspaceId: string, paneId: string, geom: Partial<PaneGeom>): void
  bringToFront(workspaceId: string, paneId: string): void
  setSplitSizes(workspaceId: string, splitId: string, sizes: number[], options?: { persist?: boolean }): void
}

/** By workspace, in whichever window. */
const lastAgentPanes = commonTable<string>('last-agent-panes')
export const shareLastAgentPanes = lastAgentPanes.share

/** The user has turned to the pane, in its workspace or on the main canvas. */
export function noteAgentPane(workspaceId: string, pane: Pane | undefined): void {
  if (pane && programCan(pane.agent, 'ownKind')) lastAgentPanes.set(workspaceId, pane.id)
}

/** The Claude Code or Codex pane of a workspace that had the focus last. */
export const lastAgentPane = (workspaceId: string): string | undefined => lastAgentPanes.get(workspaceId)

/** Windows of a canvas whose centres lie in one band of this height read as one line. */
const LINE_HEIGHT = 160
/** z-index values above this are renumbered, so that they never reach the page's other layers. */
const MAX_Z = 1000

function readingOrder({ panes, layout, layoutMode }: Workspace): string[] {
  if (layoutMode !== 'canvas') {
    const tree = collectPaneIds(layout).filter((id) => panes.some((pane) => pane.id === id))
    return [...new Set([...tree, ...panes.map((pane) => pane.id)])]
  }
  const place = ({ geom = { x: 0, y: 0, w: 0, h: 0, z: 0 } }: Pane) => ({
    line: Math.round((geom.y + geom.h / 2) / LINE_HEIGHT),
    across: geom.x + geom.w / 2,
  })
  return panes
    .map((pane) => ({ id: pane.id, ...place(pane) }))
    .sort((a, b) => a.line - b.line || a.across - b.across)
    .map(({ id }) => id)
}

/** The pane's window lies over all others of the canvas. */
export function raised(workspace: Workspace, paneId: string): Workspace {
  const placed = workspace.panes.filter((pane): pane is Pane & { geom: PaneGeom } => !!pane.geom)
  const top = Math.max(0, ...placed.map(({ geom }) => geom.z))
  const onTop = placed.filter(({ geom }) => geom.z === top)
  if (!workspace.panes.some(({ id }) => id === paneId) || (onTop.length === 1 && onTop[0]?.id === paneId)) {
    return workspace
  }
  if (top <= MAX_Z) return patchPane(workspace, paneId, (pane) => ({ ...pane, geom: geomOf(pane, { z: top + 1 }) }))
  const order = placed.filter(({ id }) => id !== paneId).sort((a, b) => a.geom.z - b.geom.z)
  const front = placed.find(({ id }) => id === paneId)
  const geoms = [...order, ...(front ? [front] : [])].map(({ id, geom }, i) => [id, { ...geom, z: i + 1 }] as const)
  return withGeoms(workspace, new Map(geoms))
}

const geomOf = (pane: Pane, change: Partial<PaneGeom>): PaneGeom => ({
  x: 0,
  y: 0,
  w: DEFAULT_W,
  h: DEFAULT_H,
  z: 1,
  ...pane.geom,
  ...change,
})

export function arrangeActions(set: SetStore, get: GetStore): ArrangeActions {
  return {
    setActivePane(workspaceId, paneId) {
      const workspace = workspaceById(get(), workspaceId)
      const pane = workspace?.panes.find(({ id }) => id === paneId)
      noteAgentPane(workspaceId, pane)
      get().markPaneUsed(paneId)
      // Another window may have closed the pane just now.
      if (!workspace || !pane) return
      const { activePaneId, maximizedPaneId, layoutMode } = workspace
      // Nobody should write into a window behind others, and a web page there is not even shown.
      if (layoutMode === 'canvas') get().bringToFront(workspaceId, paneId)
      const covered = maximizedPaneId !== undefined && maximizedPaneId !== paneId
      if (activePaneId === paneId && !covered) return
      changeWorkspace(set, workspaceId, (present) => ({
        ...present,
        activePaneId: paneId,
        maximizedPaneId: covered ? undefined : maximizedPaneId,
      }))
      get().persist()
      record('pane_activated')
    },

    toggleMaximizedPane(workspaceId, paneId) {
      const workspace = workspaceById(get(), workspaceId)
      const belongs = !!workspace?.panes.some((pane) => pane.id === paneId)
      const on = belongs && workspace?.maximizedPaneId !== paneId
      if (belongs) {
        changeWorkspace(set, workspaceId, (present) => ({
          ...present,
          activePaneId: paneId,
          maximizedPaneId: on ? paneId : undefined,
          updatedAt: Date.now(),
        }))
      }
      get().persist()
      record('pane_maximize', { on })
    },

    movePane(workspaceId, paneId, targetId, place) {
      const before = workspaceById(get(), workspaceId)?.layout
      const layout = before && movePane(before, paneId, targetId, place)
      if (!layout || layout === before) return
      changeWorkspace(set, workspaceId, (present) => ({
        ...present,
        layout,
        layoutAuto: place === 'middle' ? present.layoutAuto : false,
        activePaneId: paneId,
        maximizedPaneId: undefined,
        updatedAt: Date.now(),
      }))
      get().persist()
      record('pane_moved', { mode: place })
    },

    fitWorkspacePanes(workspaceId) {
      const bounds = areaBounds(workspaceId)
      if (!bounds) return
      changeWorkspace(set, workspaceId, (workspace) => {
        const layout = buildGrid(readingOrder(workspace), bounds, layoutMetrics())
        if (!layout) return workspace
        const next = { ...workspace, layout, maximizedPaneId: undefined, layoutAuto: undefined, canvasArranged: false }
        return withGeoms(next, geomsFromLayout(layout, bounds) ?? new Map())
      })
      get().persist()
      record('layout_tiled')
    },

    refitTiledCanvas(workspaceId) {
      const workspace = workspaceById(get(), workspaceId)
      if (!workspace) return
      const next = syncTiledCanvas(workspace)
      const stands = (pane: Pane, i: number): boolean => {
        const before = workspace.panes[i]?.geom
        return !!before && !!pane.geom && sameRect(before, pane.geom)
      }
      if (next === workspace || next.panes.every(stands)) return
      changeWorkspace(set, workspaceId, () => next)
      get().persist()
    },

    setPaneGeom: (workspaceId, paneId, geom) =>
      changeWorkspace(set, workspaceId, (workspace) => {
        const next = patchPane(workspace, paneId, (pane) => ({ ...pane, geom: geomOf(pane, geom) }))
        return next === workspace ? workspace : { ...next, canvasArranged: true }
      }),

    bringToFront: (workspaceId, paneId) => changeWorkspace(set, workspaceId, (workspace) => raised(workspace, paneId)),

    setSplitSizes(workspaceId, splitId, sizes, { persist = true } = {}) {
      changeWorkspace(set, workspaceId, (workspace) => {
        const layout = workspace.layout && updateSplitSizes(workspace.layout, splitId, sizes)
        return layout === workspace.layout ? workspace : { ...workspace, layout }
      })
      if (persist) get().persist()
    },
  }
}
