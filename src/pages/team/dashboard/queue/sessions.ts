import { findPane } from '#pages/model/records'
import { gotoPane, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { placeFor } from '#pages/programs/conversations'
import type { Workspace } from '#shared/window/state'
import type { MorningTask, PaneRow } from './service/records.ts'

const NOT_OPENED = 'Не удалось открыть сессию'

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

export type ClosedSession = Pick<PaneRow & MorningTask, 'session_id' | 'title' | 'provider' | 'cwd'>

/** Opens an agent's session again, where its folder is at home, and shows it. Answers its pane. */
export async function restore({ session_id: session, title, provider, cwd }: ClosedSession): Promise<string> {
  const home = homeWorkspace()
  if (!home || !session) throw new Error(NOT_OPENED)
  const { target, cwd: elsewhere, warning } = await placeFor({ cwd }, home)
  // What the user answers to its agent is not meant for another project.
  if (warning) throw new Error(`${NOT_OPENED}: папки ${cwd} больше нет`)
  const engine = provider === 'codex' ? 'codex' : 'claude'
  const paneId = useStore.getState().openAgentSession(target.id, engine, session, title, undefined, elsewhere)
  if (!showPane(paneId)) throw new Error(NOT_OPENED)
  return paneId
}
