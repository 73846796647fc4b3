import { isPopoutWindow, knows } from '#pages/kit/system'
import { isLayoutNode, normalizeAutoCount, prunePaneMap } from '#pages/model/layout'
import { findPane, normalizeWorkspaces, pruneMainCanvas, reuse, reuseUnchangedWorkspaces } from '#pages/model/records'
import { joinStates, type SharedState, type StoredState, type Workspace } from '#shared/window/state'
import { recoverSessionIds, recoverTitles } from './recovery.ts'
import { firstLive, type GetStore, type SetStore, type StoreState } from './state.ts'
import { mergeLatest, USE_SAVE_MS, USE_THROTTLE_MS } from './use-marks.ts'

export interface SavingActions {
  /** Loads the saved state; fails with the main process's reason, and the files then stay untouched. */
  init(): Promise<void>
  /** Sends all that this window may change to be saved; the main process hands it to the other windows. */
  persist(): void
  /** Adopts what another window saved; what this one has not saved yet, such as a pane that is being dragged, stays. */
  applyExternalState(state: StoredState, revision?: number): void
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

type SharedPart = MainCanvasState & Pick<StoreState, 'workspaces'>

const sharedPart = (state: StoreState): SharedPart => {
  const { workspaces, mainCanvas, mainCanvasLayoutMode, mainCanvasLayout, mainCanvasAuto, mainCanvasAutoCount } = state
  return { workspaces, mainCanvas, mainCanvasLayoutMode, mainCanvasLayout, mainCanvasAuto, mainCanvasAutoCount }
}

export function savingActions(set: SetStore, get: GetStore): SavingActions {
  let usageTimer: ReturnType<typeof setTimeout> | undefined
  /** What the main process has of this page, or gave it last. */
  let shared: SharedPart | undefined
  /** The revision of what came from another window since the last save. */
  let takenUp: number | undefined
  /**
   * The saves that the main process has not answered. What comes from other windows meanwhile may lack them, and the
   * answer to the last has all of it.
   */
  let underWay = 0
  let waiting: { state: StoredState; revision?: number } | undefined

  /** `own`: the revision that the save has made, if it was heard. */
  function answered(own?: number, state?: StoredState): void {
    underWay--
    const isNewest = own !== undefined && !(waiting?.revision !== undefined && waiting.revision > own)
    if (isNewest) waiting = state && { state, revision: own }
    if (underWay > 0 || !waiting) return
    const newest = waiting
    waiting = undefined
    get().applyExternalState(newest.state, newest.revision)
  }

  return {
    async init() {
      if (!knows('loadState')) throw new Error('Не удалось загрузить проекты и настройки.')
      const before = get().workspaces
      const saved = await yelto.loadState()
      const now = get()
      // What another window saved meanwhile is newer than what was read.
      const newer = now.loaded && now.workspaces !== before ? now : undefined
      const workspaces = newer?.workspaces ?? normalizeWorkspaces(saved.workspaces)
      for (const pane of workspaces.flatMap(({ panes }) => panes)) {
        if (pane.agent === 'browser') yelto.browserDetach(pane.id)
      }
      const known = workspaces.some(({ id, archived }) => id === saved.activeWorkspaceId && !archived)
      const active = known ? saved.activeWorkspaceId : firstLive(workspaces)
      const { screen } = now
      set({
        loaded: true,
        workspaces,
        ...mainCanvasOf(newer ?? saved, workspaces),
        paneUsedAt: prunePaneMap((newer ?? saved).paneUsedAt, workspaces),
        mainCanvasAutoHidden: prunePaneMap((newer ?? saved).mainCanvasAutoHidden, workspaces),
        // The user may have chosen another screen while this was loading.
        ...(!isPopoutWindow() && {
          activeWorkspaceId: active,
          screen: screen === 'workspace' && !active ? 'dashboard' : screen,
        }),
      })
      shared = sharedPart(get())
      if (!newer) takenUp = undefined
      // Ids and titles that were lost before are only added; without an answer the panes stay as they are.
      recoverSessionIds(workspaces, set, get).catch(() => {})
      recoverTitles(saved.workspaces ?? [], get)
    },

    persist() {
      const state = get()
      if (!state.loaded) return
      clearTimeout(usageTimer)
      usageTimer = undefined
      const { workspaces, activeWorkspaceId, paneUsedAt, mainCanvasAutoHidden } = state
      const part = sharedPart(state)
      const saved: SharedState = {
        version: 1,
        ...part,
        paneUsedAt: prunePaneMap(paneUsedAt, workspaces),
        mainCanvasAutoHidden: prunePaneMap(mainCanvasAutoHidden, workspaces),
      }
      underWay++
      const before = shared
      yelto.saveState(isPopoutWindow() ? saved : { ...saved, activeWorkspaceId }, takenUp).then(
        (answer) => answered(answer?.revision, answer?.state),
        () => {
          // The next save has it all again.
          if (shared === part) shared = before
          answered()
        },
      )
      shared = part
      takenUp = undefined
    },

    applyExternalState(received, revision) {
      if (underWay > 0) {
        waiting = { state: received, revision }
        return
      }
      const own = get()
      const adopted = (state: StoredState): SharedPart => {
        const workspaces = reuseUnchangedWorkspaces(own.workspaces, normalizeWorkspaces(state.workspaces))
        const canvas = mainCanvasOf(state, workspaces)
        return {
          ...canvas,
          workspaces,
          mainCanvas: reuse(own.mainCanvas, canvas.mainCanvas),
          mainCanvasLayout: reuse(own.mainCanvasLayout, canvas.mainCanvasLayout),
        }
      }
      const theirs = adopted(received)
      const mine = sharedPart(own)
      const before = shared
      const isChanged = before && (Object.keys(mine) as (keyof SharedPart)[]).some((key) => mine[key] !== before[key])
      shared = theirs
      takenUp = revision
      set({
        ...(isChanged ? adopted(joinStates(before, mine, theirs)) : theirs),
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
