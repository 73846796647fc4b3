import { knows } from '#pages/kit/system'
import {
  cleanCodexPaneTitle,
  codexPlaceholder,
  findPane,
  patchPane,
  patchWorkspace,
  recoverCodexPaneSessions,
} from '#pages/model/records'
import type { SessionRow } from '#shared/programs/sessions'
import type { Workspace } from '#shared/window/state'
import type { GetStore, SetStore } from './state.ts'

const UNTITLED = '(без заголовка)'

async function listSessions(folder: string): Promise<SessionRow[]> {
  const list = await yelto.sessionList(folder)
  return list?.sessions ?? []
}

/** Finds the sessions of Codex panes that lost their session ids. */
export async function recoverSessionIds(loaded: Workspace[], set: SetStore, get: GetStore): Promise<void> {
  if (!knows('sessionList')) return
  const recovered = await recoverCodexPaneSessions(
    loaded.filter((workspace) => !workspace.archived),
    listSessions,
  )
  let { workspaces } = get()
  for (const { id, agentSessionId } of recovered.flatMap(({ panes }) => panes)) {
    // The answer took its time: the pane may have been closed, switched or bound since.
    const now = agentSessionId ? findPane(workspaces, id) : undefined
    if (now?.pane.agent !== 'codex' || now.pane.agentSessionId) continue
    workspaces = patchWorkspace(workspaces, now.workspace.id, (workspace) =>
      patchPane(workspace, id, (pane) => ({ ...pane, agentSessionId })),
    )
  }
  if (workspaces === get().workspaces) return
  set({ workspaces })
  get().persist()
}

/** The session id that a pane was titled with while Codex had no title for it. */
const leadingId = (title: string): string | undefined => /^[0-9a-f-]{36}/i.exec(title)?.[0]

const isSession = (session: SessionRow, id: string): boolean =>
  (session.provider === 'codex' && session.id === id) ||
  !!session.links?.some((link) => link.provider === 'codex' && link.sessionId === id)

/** Names Codex panes that were saved without a real title after their sessions. */
export function recoverTitles(saved: Workspace[], get: GetStore): void {
  if (!knows('sessionList')) return
  for (const workspace of saved) {
    const untitled = workspace.panes.filter(
      (pane) => pane.agent === 'codex' && !pane.titleLocked && cleanCodexPaneTitle(pane.title ?? '') === null,
    )
    if (untitled.length === 0) continue
    const apply = (sessions: SessionRow[]): void => {
      for (const pane of untitled) {
        const sessionId = pane.agentSessionId ?? leadingId(pane.title ?? '')
        const title = sessionId && sessions.find((session) => isSession(session, sessionId))?.title
        const now = findPane(get().workspaces, pane.id)
        if (!title || title === UNTITLED || now?.pane.agent !== 'codex') continue
        // The id may have been recovered meanwhile: it is then the one whose title this is.
        const sameSession = [pane.agentSessionId, sessionId].includes(now.pane.agentSessionId)
        if (sameSession && codexPlaceholder(now.pane.title, workspace.name)) {
          get().autoTitlePane(now.workspace.id, pane.id, title)
        }
      }
    }
    // Without the list the panes keep their placeholders.
    listSessions(workspace.root).then(apply, () => {})
  }
}
