import { findPane, type PanePlace } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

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
