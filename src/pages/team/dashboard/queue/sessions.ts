import { findPane } from '#pages/model/records'
import { gotoPane, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { sameFolder } from '#shared/base'
import type { Workspace } from '#shared/window/state'
import type { MorningTask, PaneRow } from './service/records.ts'

const openWorkspaces = (): Workspace[] => useStore.getState().workspaces.filter(({ archived }) => !archived)

export function homeWorkspace(): Workspace | undefined {
  const open = openWorkspaces()
  return open.find(({ id }) => id === shownWorkspaceId()) ?? open[0]
}

/** Shows a pane wherever it is now; false when it is no more. */
export function showPane(paneId: string): boolean {
  const place = findPane(useStore.getState().workspaces, paneId)
  if (place) gotoPane(place.workspace.id, paneId)
  return place !== undefined
}

/** Opens an agent's session again, where its folder is at home, and shows it. Answers its pane; empty when it can't be. */
export function restore({
  session_id: session,
  title,
  provider,
  cwd,
}: Pick<PaneRow & MorningTask, 'session_id' | 'title' | 'provider' | 'cwd'>): string {
  const home = homeWorkspace()
  if (!home || !session) return ''
  const isElsewhere = cwd && !sameFolder(cwd, home.root)
  const owner = isElsewhere ? openWorkspaces().find(({ root }) => sameFolder(root, cwd)) : home
  const engine = provider === 'codex' ? 'codex' : 'claude'
  const paneId = useStore
    .getState()
    .openAgentSession((owner ?? home).id, engine, session, title, undefined, owner ? undefined : cwd)
  return showPane(paneId) ? paneId : ''
}
