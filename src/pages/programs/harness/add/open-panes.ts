import { isPopoutWindow, record } from '#pages/kit/system'
import { useCommunityDock } from '#pages/model/community'
import { useStore } from '#pages/model/workspaces'
import { type HarnessId, programCan } from '#shared/programs/harness'
import type { AgentKind, Pane, Workspace } from '#shared/window/state'
import { launchEnginePane } from '../engines/store.ts'

/** Brings the workspace's pane into view, if it has such a one. */
function show(workspace: Workspace, fits: (pane: Pane) => boolean): boolean {
  const pane = workspace.panes.find(fits)
  if (pane) useStore.getState().setActivePane(workspace.id, pane.id)
  return pane !== undefined
}

const add = (workspaceId: string, kind: AgentKind, title?: string) =>
  useStore.getState().addPane(workspaceId, kind, 'grid', undefined, title)

/** A workspace has one phone pane: asked for again, it comes into view. */
function openPhonePane(workspaceId: string): void {
  const workspace = useStore.getState().workspaces.find(({ id }) => id === workspaceId)
  if (!workspace || show(workspace, ({ agent }) => agent === 'phone')) return
  add(workspaceId, 'phone', 'Телефон')
  record('phone_pane_added')
}

/** Answers whether the workspace had no browser of its own yet. */
export function openBrowserPane(workspace: Workspace): boolean {
  if (show(workspace, ({ agent, browser }) => agent === 'browser' && browser?.scope !== 'pane')) return false
  const { id, browserProfileId } = workspace
  const browser = { scope: 'workspace' as const, ...(browserProfileId && { profileId: browserProfileId }) }
  useStore.getState().addPane(id, 'browser', 'grid', undefined, 'Браузер', browser)
  return true
}

/** The pinned community is there already; only the main window has it. */
function expandDock(): boolean {
  const { pinned, collapse } = useCommunityDock.getState()
  if (!pinned || isPopoutWindow()) return false
  collapse(false)
  return true
}

const ONCE: readonly AgentKind[] = ['media', 'community']

/** Of the kinds that a workspace needs only once, the pane that is there comes into view. */
export function openPane(workspace: Workspace, kind: AgentKind): void {
  if (kind === 'community' && expandDock()) return
  if (kind === 'browser') {
    if (openBrowserPane(workspace)) record('browser_pane_added', { mode: 'workspace' })
  } else if (kind === 'phone') openPhonePane(workspace.id)
  else if (!ONCE.includes(kind) || !show(workspace, ({ agent }) => agent === kind)) add(workspace.id, kind)
}

/** Starts an agent program in a new pane of the workspace. */
export function openAgentPane(workspace: Workspace, program: HarnessId): void {
  if (programCan(program, 'ownKind')) openPane(workspace, program)
  else launchEnginePane(workspace.id, program)
}
