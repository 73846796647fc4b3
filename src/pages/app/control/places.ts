import { findPane, type PanePlace } from '#pages/model/records'
import { drawsWorkspace, gotoPane, gotoWorkspace, useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

/** Runs a change that shows what it makes, and leaves the user on the screen where he was. */
export function behindScreen<T>(change: () => T): T {
  const { activeWorkspaceId, screen, persist } = useStore.getState()
  const answer = change()
  useStore.setState({ activeWorkspaceId, screen })
  persist()
  return answer
}

/** A window shows the workspace, and starts the programs of its panes. */
export const isInView = (workspaceId: string): boolean => {
  const { activeWorkspaceId, screen, poppedOut } = useStore.getState()
  return (screen === 'workspace' && activeWorkspaceId === workspaceId) || poppedOut.includes(workspaceId)
}

/** For what an agent shows in this window, while the user may be in another one. */
export function comeForward(): void {
  if (!document.hasFocus()) yelto.comeForward()
}

/** Brings a workspace or one of its panes before the user's eyes. */
export function show(workspaceId: string, paneId?: string): void {
  if (paneId) gotoPane(workspaceId, paneId)
  else gotoWorkspace(workspaceId)
  if (drawsWorkspace(workspaceId)) comeForward()
}

export function workspaceOf(id: string): Workspace {
  const workspace = useStore.getState().workspaces.find((known) => known.id === id)
  if (!workspace) throw new Error(`воркспейс не найден: ${id}`)
  return workspace
}

/** For what starts a program: nothing may run in an archive, where nobody sees it. */
export function openWorkspaceOf(id: string): Workspace {
  const workspace = workspaceOf(id)
  if (workspace.archived) throw new Error(`«${workspace.name}» в архиве: сначала его нужно достать оттуда`)
  return workspace
}

export function placeOf(paneId: string): PanePlace {
  const place = findPane(useStore.getState().workspaces, paneId)
  if (!place) throw new Error(`панель не найдена: ${paneId}`)
  return place
}
