import { findPane, type PanePlace } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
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

export function workspaceOf(id: string): Workspace {
  const workspace = useStore.getState().workspaces.find((known) => known.id === id)
  if (!workspace) throw new Error(`воркспейс не найден: ${id}`)
  return workspace
}

export function placeOf(paneId: string): PanePlace {
  const place = findPane(useStore.getState().workspaces, paneId)
  if (!place) throw new Error(`панель не найдена: ${paneId}`)
  return place
}
