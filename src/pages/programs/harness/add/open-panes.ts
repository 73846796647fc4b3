import { leadHome } from '#pages/kit/keyboard'
import { isPopoutWindow, record } from '#pages/kit/system'
import { useCommunityDock } from '#pages/model/community'
import { PANE_KINDS } from '#pages/model/panes'
import { followChange, useStore } from '#pages/model/workspaces'
import { type HarnessId, programCan } from '#shared/programs/harness'
import type { Pane, PaneKind, Workspace } from '#shared/window/state'
import { launchEnginePane } from './engine-pane.ts'

/** Brings the workspace's pane into view, if it has such a one. */
function show({ id }: Workspace, fits: (pane: Pane) => boolean): boolean {
  const { workspaces, setActivePane } = useStore.getState()
  const pane = workspaces.find((workspace) => workspace.id === id)?.panes.find(fits)
  if (!pane) return false
  setActivePane(id, pane.id)
  leadHome(pane.id)
  return true
}

/** Answers whether the workspace had no browser of its own yet. */
export function openBrowserPane(workspace: Workspace): boolean {
  const { id, browserProfileId } = workspace
  const isNew = !show(workspace, ({ agent, browser }) => agent === 'browser' && browser?.scope !== 'pane')
  if (isNew) {
    const browser = { scope: 'workspace' as const, ...(browserProfileId && { profileId: browserProfileId }) }
    useStore.getState().addPane(id, 'browser', 'grid', undefined, 'Браузер', browser)
  }
  followChange(id)
  return isNew
}

/** The pinned community is there already; only the main window has it. */
function expandDock(): boolean {
  const { pinned, collapse } = useCommunityDock.getState()
  if (!pinned || isPopoutWindow()) return false
  collapse(false)
  return true
}

/** Of the kinds that a workspace has once, the pane that is there comes into view. */
export function openPane(workspace: Workspace, kind: PaneKind): void {
  if (kind === 'community' && expandDock()) return
  if (kind === 'browser') {
    if (openBrowserPane(workspace)) record('browser_pane_added', { mode: 'workspace' })
    return
  }
  if (!PANE_KINDS[kind].once || !show(workspace, ({ agent }) => agent === kind)) {
    useStore.getState().addPane(workspace.id, kind)
    if (kind === 'phone') record('phone_pane_added')
  }
  followChange(workspace.id)
}

/** Starts an agent program in a new pane of the workspace. */
export function openAgentPane(workspace: Workspace, program: HarnessId): void {
  if (programCan(program, 'ownKind')) openPane(workspace, program)
  else launchEnginePane(workspace.id, program)
}
