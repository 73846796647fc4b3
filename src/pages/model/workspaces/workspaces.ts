import { record } from '#pages/kit/system'
import { areaBounds, buildGrid, geomsFromLayout, gridGeoms, layoutMetrics } from '#pages/model/layout'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { firstGrapheme, patchWorkspace, withGeoms } from '#pages/model/records'
import { harnessOf } from '#shared/programs/harness'
import {
  cid,
  isTerminalKind,
  type LayoutMode,
  type Pane,
  type PaneGeom,
  type PaneKind,
  uid,
  type Workspace,
} from '#shared/window/state'
import { announceFresh, newSessionId, releasePane, titleFor } from './pane-records.ts'
import { changeWorkspace, firstLive, type GetStore, type SetStore, type StoreState, workspaceById } from './state.ts'

export interface PaneSpec {
  agent: PaneKind
  title?: string
  model?: string
  effort?: string
}

export interface WorkspaceActions {
  /** Adds a workspace with a first pane; answers its id. */
  addWorkspace(name: string, root: string): string
  /** Adds a workspace with all its panes at once; answers its id. */
  createWorkspace(spec: { name: string; root: string; panes: PaneSpec[] }): string
  removeWorkspace(id: string): void
  setWorkspaceArchived(id: string, archived: boolean): void
  setActiveWorkspace(id: string): void
  setWorkspaceRoot(id: string, root: string, onlyIfEmpty?: boolean): void
  renameWorkspace(id: string, name: string): void
  setWorkspaceEmoji(id: string, text: string): void
  /** A colour that the patch doesn't carry stays; an empty one is removed. */
  setWorkspaceColors(id: string, patch: { nameColor?: string; selColor?: string }): void
  moveWorkspace(dragId: string, targetId: string, place: 'before' | 'after'): void
  setLayoutMode(id: string, mode: LayoutMode): void
  setWorkspaceSound(id: string, sound?: string): void
  setWorkspaceParallel(id: string, on: boolean): void
  setWorkspaceBackground(id: string, background?: string): void
  setWorkspaceBrowserProfile(id: string, profileId?: string): void
}

function newWorkspace(name: string, root: string): Workspace {
  const now = Date.now()
  return {
    id: uid(),
    name: name.trim() || 'Без названия',
    root,
    panes: [],
    layoutMode: 'split',
    layout: null,
    createdAt: now,
    updatedAt: now,
  }
}

function specifiedPane(id: string, { agent, title, model, effort }: PaneSpec, geom: PaneGeom): Pane {
  const pane: Pane = { id, title: titleFor(agent, title), agent, geom }
  if (agent === 'browser') pane.browser = { scope: 'workspace' }
  if (!isTerminalKind(agent)) return pane
  return {
    ...pane,
    model: model || undefined,
    effort: effort || undefined,
    agentSessionId: newSessionId(harnessOf({ agent })),
    conversationId: cid(),
  }
}

export function workspaceActions(set: SetStore, get: GetStore): WorkspaceActions {
  /** Changes a workspace and notes the time of the change. */
  const edit = (id: string, change: (workspace: Workspace) => Partial<Workspace>): void => {
    changeWorkspace(set, id, (workspace) => ({ ...workspace, ...change(workspace), updatedAt: Date.now() }))
    get().persist()
  }
  const show = (workspace: Workspace): void =>
    set(({ workspaces }) => ({
      workspaces: [...workspaces, workspace],
      activeWorkspaceId: workspace.id,
      screen: 'workspace',
    }))
  /** What remains when a workspace is no longer there to be shown. */
  const without = (state: StoreState, id: string, workspaces: Workspace[]) => ({
    workspaces,
    activeWorkspaceId: state.activeWorkspaceId === id ? firstLive(workspaces) : state.activeWorkspaceId,
    mainCanvas: state.mainCanvas.filter((item) => item.workspaceId !== id),
  })

  return {
    addWorkspace(name, root) {
      const workspace = newWorkspace(name, root)
      show(workspace)
      get().addPane(workspace.id, 'claude')
      get().persist()
      record('workspace_created')
      return workspace.id
    },

    createWorkspace({ name, root, panes: specs }) {
      const workspace = newWorkspace(name, root)
      const ids = specs.map(() => uid())
      const bounds = areaBounds(workspace.id)
      const layout = buildGrid(ids, bounds, layoutMetrics())
      const geoms = gridGeoms(ids, layout, bounds)
      const panes = specs.map((spec, i) => specifiedPane(ids[i]!, spec, geoms[i]!))
      for (const pane of panes) if (isTerminalKind(pane.agent)) announceFresh(pane.id)
      show({
        ...workspace,
        folderSetupPending: root === '' && panes.length === 0,
        panes,
        layout,
        activePaneId: ids[0],
      })
      get().persist()
      record('workspace_created')
      for (const { agent } of panes) record('pane_added', { agent })
      return workspace.id
    },

    removeWorkspace(id) {
      for (const pane of workspaceById(get(), id)?.panes ?? []) {
        releasePane(pane)
        yelto.ptyKill(pane.id)
        yelto.scrollbackDelete(pane.id)
      }
      set((state) => {
        const rest = state.workspaces.filter((workspace) => workspace.id !== id)
        const next = without(state, id, rest)
        return { ...next, screen: next.activeWorkspaceId ? state.screen : 'dashboard' }
      })
      get().persist()
      record('workspace_removed')
    },

    setWorkspaceArchived(id, archived) {
      for (const pane of workspaceById(get(), id)?.panes ?? []) {
        if (archived) {
          releasePane(pane)
          yelto.ptyKill(pane.id)
        } else usePaneRuntimeStore.getState().clearExit(pane.id)
      }
      set((state) => {
        const workspaces = patchWorkspace(state.workspaces, id, (workspace) => ({
          ...workspace,
          archived,
          updatedAt: Date.now(),
        }))
        if (!archived) return { workspaces, activeWorkspaceId: id, screen: 'workspace' }
        const next = without(state, id, workspaces)
        const lastLeft = state.activeWorkspaceId === id && !next.activeWorkspaceId
        return { ...next, screen: lastLeft ? 'dashboard' : state.screen }
      })
      get().persist()
      if (!archived) record('workspace_unarchived')
    },

    setActiveWorkspace(id) {
      set({ activeWorkspaceId: id, screen: 'workspace' })
      get().persist()
      record('workspace_activated', { id })
    },

    setWorkspaceRoot(id, root, onlyIfEmpty = false) {
      if (root.trim() === '') return
      changeWorkspace(set, id, (workspace) => {
        if (workspace.panes.length > 0 || (onlyIfEmpty && workspace.root)) return workspace
        // A folder that was only prepared leaves the choice open.
        return { ...workspace, root, folderSetupPending: onlyIfEmpty && workspace.folderSetupPending }
      })
      get().persist()
    },

    renameWorkspace(id, name) {
      edit(id, (workspace) => ({ name: name.trim() || workspace.name }))
      record('rename')
    },

    setWorkspaceEmoji: (id, text) => edit(id, () => ({ emoji: firstGrapheme(text.trim()) || undefined })),

    setWorkspaceColors: (id, patch) =>
      edit(id, (workspace) => ({
        nameColor: 'nameColor' in patch ? patch.nameColor?.trim() || undefined : workspace.nameColor,
        selColor: 'selColor' in patch ? patch.selColor?.trim() || undefined : workspace.selColor,
      })),

    moveWorkspace(dragId, targetId, place) {
      if (dragId === targetId) return
      set(({ workspaces }) => {
        const dragged = workspaces.find((workspace) => workspace.id === dragId)
        const rest = workspaces.filter((workspace) => workspace !== dragged)
        const at = rest.findIndex((workspace) => workspace.id === targetId)
        if (!dragged || at < 0) return {}
        return { workspaces: rest.toSpliced(place === 'after' ? at + 1 : at, 0, dragged) }
      })
      get().persist()
    },

    setLayoutMode(id, mode) {
      changeWorkspace(set, id, (workspace) => {
        const next = { ...workspace, layoutMode: mode }
        const entersCanvas = mode === 'canvas' && workspace.layoutMode !== 'canvas'
        const tiles =
          entersCanvas && !workspace.canvasArranged ? geomsFromLayout(workspace.layout, areaBounds(id)) : undefined
        return tiles ? withGeoms({ ...next, canvasArranged: false }, tiles) : next
      })
      get().persist()
      record('layout_mode', { mode })
    },

    setWorkspaceSound(id, sound) {
      edit(id, () => ({ sound: sound || undefined }))
      record('workspace_sound_set', { sound: sound || 'inherit' })
    },

    setWorkspaceParallel(id, on) {
      edit(id, () => ({ parallel: on ? undefined : false }))
      record('workspace_parallel_set', { on })
    },

    setWorkspaceBackground(id, background) {
      edit(id, () => ({ background: background || undefined }))
      record('workspace_background_set', { background: background || 'inherit' })
    },

    setWorkspaceBrowserProfile: (id, profileId) => edit(id, () => ({ browserProfileId: profileId || undefined })),
  }
}
