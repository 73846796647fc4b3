import { isLayoutNode, normalizeAutoCount, prunePaneMap } from '#pages/model/layout'
import { findPane, normalizeWorkspaces, pruneMainCanvas, reuse, reuseUnchangedWorkspaces } from '#pages/model/records'
import type { StoredState, Workspace } from '#shared/state'
import { recoverSessionIds, recoverTitles } from './recovery.ts'
import { firstLive, type GetStore, type SetStore, type StoreState } from './state.ts'
import { mergeLatest, USE_SAVE_MS, USE_THROTTLE_MS } from './use-marks.ts'

export interface SavingActions {
  /** Loads the saved state; fails with the main process's reason, and the files then stay untouched. */
  init(): Promise<void>
  /** Sends the whole state to be saved; the main process hands it to the other windows. */
  persist(): void
  /** Adopts what another window saved. */
  applyExternalState(state: StoredState): void
  /** Notes that the user works in a pane; `force` passes the throttle. */
  markPaneUsed(paneId: string, options?: { ts?: number; force?: boolean }): void
  setPoppedOut(workspaceIds: string[]): void
}

type MainCanvasState = Pick<
  StoreState,
  'mainCanvas' | 'mainCanvasLayoutMode' | 'mainCanvasLayout' | 'mainCanvasAuto' | 'mainCanvasAutoCount'
>

const mainCanvasOf = (state: StoredState, workspaces: Workspace[]): MainCanvasState => ({
  mainCanvas: pruneMainCanvas(state.mainCanvas, workspaces),
  mainCanvasLayoutMode: state.mainCanvasLayoutMode === 'split' ? 'split' : 'canvas',
  mainCanvasLayout: isLayoutNode(state.mainCanvasLayout) ? state.mainCanvasLayout : null,
  mainCanvasAuto: state.mainCanvasAuto === true,
  mainCanvasAutoCount: normalizeAutoCount(state.mainCanvasAutoCount),
})

export function savingActions(set: SetStore, get: GetStore): SavingActions {
  let usageTimer: ReturnType<typeof setTimeout> | undefined

  return {
    async init() {
      if (!yelto.loadState) throw new Error('Не удалось загрузить проекты и настройки.')
      const before = get().workspaces
      const saved = await yelto.loadState()
      const now = get()
      // What another window saved meanwhile is newer than what was read.
      const newer = now.loaded && now.workspaces !== before ? now : undefined
      const workspaces = newer?.workspaces ?? normalizeWorkspaces(saved.workspaces)
      for (const pane of workspaces.flatMap(({ panes }) => panes)) {
        if (pane.agent === 'browser') yelto.browserDetach?.(pane.id)
      }
      const known = workspaces.some(({ id, archived }) => id === saved.activeWorkspaceId && !archived)
      const activeWorkspaceId = known ? saved.activeWorkspaceId : firstLive(workspaces)
      const { screen } = now
      set({
        loaded: true,
        workspaces,
        ...mainCanvasOf(newer ?? saved, workspaces),
        paneUsedAt: prunePaneMap((newer ?? saved).paneUsedAt, workspaces),
        mainCanvasAutoHidden: prunePaneMap((newer ?? saved).mainCanvasAutoHidden, workspaces),
        activeWorkspaceId,
        // The user may have chosen another screen while this was loading.
        screen: screen === 'workspace' && !activeWorkspaceId ? 'dashboard' : screen,
      })
      // Both only add what was lost before; without an answer the panes stay as they are.
      recoverSessionIds(workspaces, set, get).catch(() => {})
      recoverTitles(saved.workspaces ?? [], get)
    },

    persist() {
      const state = get()
      if (!state.loaded) return
      clearTimeout(usageTimer)
      usageTimer = undefined
      const { workspaces } = state
      yelto.saveState?.({
        version: 1,
        workspaces,
        activeWorkspaceId: state.activeWorkspaceId,
        mainCanvas: state.mainCanvas,
        mainCanvasLayoutMode: state.mainCanvasLayoutMode,
        mainCanvasLayout: state.mainCanvasLayout,
        mainCanvasAuto: state.mainCanvasAuto,
        mainCanvasAutoCount: state.mainCanvasAutoCount,
        paneUsedAt: prunePaneMap(state.paneUsedAt, workspaces),
        mainCanvasAutoHidden: prunePaneMap(state.mainCanvasAutoHidden, workspaces),
      })
    },

    applyExternalState(received) {
      const own = get()
      const workspaces = reuseUnchangedWorkspaces(own.workspaces, normalizeWorkspaces(received.workspaces))
      const canvas = mainCanvasOf(received, workspaces)
      set({
        ...canvas,
        workspaces,
        mainCanvas: reuse(own.mainCanvas, canvas.mainCanvas),
        mainCanvasLayout: reuse(own.mainCanvasLayout, canvas.mainCanvasLayout),
        paneUsedAt: mergeLatest(own.paneUsedAt, received.paneUsedAt),
        mainCanvasAutoHidden: mergeLatest(own.mainCanvasAutoHidden, received.mainCanvasAutoHidden),
        loaded: true,
      })
    },

    markPaneUsed(paneId, { ts = Date.now(), force = false } = {}) {
      const { loaded, paneUsedAt, mainCanvasAutoHidden, workspaces } = get()
      if (!loaded || !paneId) return
      const previous = paneUsedAt[paneId] ?? 0
      if (ts <= previous) return
      const hidden = (mainCanvasAutoHidden[paneId] ?? 0) >= previous
      if (!force && !hidden && ts - previous < USE_THROTTLE_MS) return
      if (!findPane(workspaces, paneId)) return
      set({ paneUsedAt: { ...paneUsedAt, [paneId]: ts } })
      usageTimer ??= setTimeout(() => get().persist(), USE_SAVE_MS)
    },

    setPoppedOut: (poppedOut) => set({ poppedOut }),
  }
}
