import { record } from '#pages/kit/system'
import {
  type AreaBounds,
  areaBounds,
  autoLayout,
  buildGrid,
  canvasPlacementBounds,
  groupedOrder,
  layoutMetrics,
  nextSlots,
  normalizeAutoCount,
  placeCanvasPane,
  recentPanes,
  workspaceBlockGeoms,
  workspaceBlockRect,
} from '#pages/model/layout'
import { kindSize, type LayoutMode, type LayoutNode, type MainCanvasItem, type PaneGeom } from '#shared/window/state'
import { type GetStore, type SetStore, type StoreState, workspaceById } from './state.ts'

export interface MainCanvasActions {
  addToMainCanvas(workspaceId: string, paneId: string): void
  /** Puts all panes of a workspace on the canvas as one block; answers their number. */
  addWorkspaceToMainCanvas(workspaceId: string, bounds?: AreaBounds | null): number
  removeFromMainCanvas(paneId: string): void
  /** This and the next action run at every step of a gesture, so neither saves. */
  bringMainItemToFront(paneId: string): void
  setMainItemGeom(paneId: string, geom: Partial<PaneGeom>): void
  applyMainGeoms(geoms: ReadonlyMap<string, Partial<PaneGeom>>): void
  setMainCanvasLayoutMode(mode: LayoutMode): void
  setMainCanvasLayout(tree: LayoutNode | null, options?: { persist?: boolean }): void
  /** In auto mode the canvas shows the panes that were used last. */
  setMainCanvasAuto(on: boolean): void
  setMainCanvasAutoCount(count: number): void
  hideFromMainCanvasAuto(paneId: string): void
  /** Brings the slots of auto mode up to date; `rearrange` groups them by workspace anew. */
  syncMainCanvasAuto(options?: { rearrange?: boolean }): void
  setMainCanvasAutoLayout(tree: LayoutNode | null): void
}

const geomsOf = (items: readonly MainCanvasItem[]): PaneGeom[] => items.map((item) => item.geom)
const topOf = (items: readonly MainCanvasItem[]): number => Math.max(0, ...geomsOf(items).map((geom) => geom.z))

const sameOrder = (a: readonly string[], b: readonly string[]): boolean =>
  a.length === b.length && a.every((id, i) => id === b[i])

export function mainCanvasActions(set: SetStore, get: GetStore): MainCanvasActions {
  const moveItems = (geoms: ReadonlyMap<string, Partial<PaneGeom>>): void =>
    set(({ mainCanvas }) => ({
      mainCanvas: mainCanvas.map((item) => {
        const geom = geoms.get(item.paneId)
        return geom ? { ...item, geom: { ...item.geom, ...geom } } : item
      }),
    }))

  const addItem = (workspaceId: string, paneId: string): void => {
    const { mainCanvas, poppedOut } = get()
    const workspace = workspaceById(get(), workspaceId)
    const pane = workspace?.panes.find(({ id }) => id === paneId)
    const shown = mainCanvas.some((item) => item.paneId === paneId)
    if (!pane || shown || workspace?.archived || poppedOut.includes(workspaceId)) return
    const geom = placeCanvasPane(
      geomsOf(mainCanvas),
      kindSize(pane.agent),
      canvasPlacementBounds() ?? areaBounds(),
      undefined,
      layoutMetrics(),
    )
    set({ mainCanvas: [...mainCanvas, { workspaceId, paneId, geom }] })
  }

  return {
    addToMainCanvas(workspaceId, paneId) {
      if (get().mainCanvasAuto) {
        get().markPaneUsed(paneId, { force: true })
        return
      }
      addItem(workspaceId, paneId)
      get().persist()
    },

    addWorkspaceToMainCanvas(workspaceId, bounds) {
      const workspace = workspaceById(get(), workspaceId)
      if (!workspace || workspace.archived || workspace.panes.length === 0) return 0
      if (get().mainCanvasAuto) {
        const now = Date.now()
        workspace.panes.forEach((pane, i) => {
          get().markPaneUsed(pane.id, { ts: now + i, force: true })
        })
        return workspace.panes.length
      }
      const others = get().mainCanvas.filter((item) => item.workspaceId !== workspaceId)
      const geoms = workspaceBlockGeoms(workspace, workspaceBlockRect(others, bounds), topOf(others))
      const items = workspace.panes.flatMap(({ id }): MainCanvasItem[] => {
        const geom = geoms.get(id)
        return geom ? [{ workspaceId, paneId: id, geom }] : []
      })
      set({ mainCanvas: [...others, ...items] })
      if (items.length > 0) get().persist()
      return items.length
    },

    removeFromMainCanvas(paneId) {
      if (get().mainCanvasAuto) {
        get().hideFromMainCanvasAuto(paneId)
        return
      }
      set(({ mainCanvas }) => ({ mainCanvas: mainCanvas.filter((item) => item.paneId !== paneId) }))
      get().persist()
    },

    bringMainItemToFront(paneId) {
      const { mainCanvas } = get()
      const top = topOf(mainCanvas)
      const onTop = mainCanvas.filter((item) => item.geom.z === top)
      if (onTop.length === 1 && onTop[0]?.paneId === paneId) return
      moveItems(new Map([[paneId, { z: top + 1 }]]))
    },

    setMainItemGeom: (paneId, geom) => moveItems(new Map([[paneId, geom]])),

    applyMainGeoms(geoms) {
      moveItems(geoms)
      get().persist()
    },

    setMainCanvasLayoutMode(mode) {
      set({ mainCanvasLayoutMode: mode })
      get().persist()
    },

    setMainCanvasLayout(tree, { persist = true } = {}) {
      set({ mainCanvasLayout: tree })
      if (persist) get().persist()
    },

    setMainCanvasAuto(on) {
      if (get().mainCanvasAuto === on) return
      set({ mainCanvasAuto: on })
      get().syncMainCanvasAuto({ rearrange: true })
      get().persist()
      record('main_canvas_auto', { on })
    },

    setMainCanvasAutoCount(count) {
      const mainCanvasAutoCount = normalizeAutoCount(count)
      if (get().mainCanvasAutoCount === mainCanvasAutoCount) return
      set({ mainCanvasAutoCount })
      get().syncMainCanvasAuto()
      get().persist()
    },

    hideFromMainCanvasAuto(paneId) {
      set(({ mainCanvasAutoHidden }) => ({
        mainCanvasAutoHidden: { ...mainCanvasAutoHidden, [paneId]: Date.now() },
      }))
      get().persist()
    },

    syncMainCanvasAuto({ rearrange = false } = {}) {
      const state = get()
      const { workspaces, mainCanvasAutoSlots: slots, mainCanvasAutoLayout: tree } = state
      if (!state.mainCanvasAuto) {
        if (slots.length > 0 || tree) set({ mainCanvasAutoSlots: [], mainCanvasAutoLayout: null })
        return
      }
      const picks = recentPanes(
        workspaces,
        state.poppedOut,
        state.paneUsedAt,
        state.mainCanvasAutoHidden,
        state.mainCanvasAutoCount,
      )
      const next = rearrange ? groupedOrder(picks, workspaces) : nextSlots(slots, picks, workspaces)
      if (!rearrange && sameOrder(next, slots)) return
      const build = (ids: string[]) => buildGrid(ids, areaBounds(), layoutMetrics())
      set({
        mainCanvasAutoSlots: next,
        mainCanvasAutoLayout: autoLayout(rearrange ? [] : slots, rearrange ? null : tree, next, build),
      })
    },

    setMainCanvasAutoLayout: (tree) => set({ mainCanvasAutoLayout: tree }),
  }
}

/** How many panes the main canvas shows. */
export const mainCanvasSize = ({ mainCanvasAuto, mainCanvasAutoSlots, mainCanvas }: StoreState): number =>
  (mainCanvasAuto ? mainCanvasAutoSlots : mainCanvas).length
