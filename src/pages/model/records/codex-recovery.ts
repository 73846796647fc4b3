import { foldSpaces, sameFolder } from '#shared/base'
import type { SessionRow } from '#shared/programs/sessions'
import type { Pane, Workspace } from '#shared/window/state'
import { UUID_RE } from './titles.ts'

export type ListSessions = (folder: string) => Promise<SessionRow[]>

/** Shorter titles are too common to tell one session from another. */
const TELLING_TITLE = 20
/** So long a title may have been cut, so a session may go on where it ends. */
const CUT_TITLE = 60

/** The session id with which a former title of a Codex pane begins. */
const titleSessionId = (title: string): string | undefined => /^[0-9a-f-]{36}(?=\s|$)/i.exec(title)?.[0]

/** Codex may name a folder in the long form of Windows. */
const plain = (path: string): string => path.replace(/^\\\\\?\\/, '')

interface Candidate {
  paneId: string
  folder: string
  title: string
  sessionId?: string
}

function candidateOf(pane: Pane, root: string): Candidate | undefined {
  if (pane.agent !== 'codex' || pane.agentSessionId || pane.accountId || pane.customCommand) return undefined
  const folder = pane.cwd || root
  const title = foldSpaces(pane.title)
  const sessionId = titleSessionId(title)
  const telling = sessionId !== undefined || (!pane.titleLocked && title.length >= TELLING_TITLE)
  return folder && telling ? { paneId: pane.id, folder, title, sessionId } : undefined
}

function matches(session: SessionRow, { folder, title, sessionId }: Candidate): boolean {
  if (session.provider !== 'codex' || !UUID_RE.test(session.id)) return false
  if (session.cwd && !sameFolder(plain(session.cwd), plain(folder))) return false
  if (sessionId) return session.id === sessionId
  const other = foldSpaces(session.title ?? '')
  return other === title || (title.length >= CUT_TITLE && other.startsWith(title))
}

/** Gives Codex panes that lost their session id the one session that can only be theirs. */
export async function recoverCodexPaneSessions(
  workspaces: Workspace[],
  listSessions: ListSessions,
): Promise<Workspace[]> {
  const codexPanes = workspaces.flatMap(({ panes }) => panes.filter((pane) => pane.agent === 'codex'))
  const bound = new Set(codexPanes.map((pane) => pane.agentSessionId))
  const candidates = workspaces.flatMap(({ panes, root }) => panes.flatMap((pane) => candidateOf(pane, root) ?? []))
  const folders = [...new Set(candidates.map(({ folder }) => folder))]
  // A folder whose sessions can't be listed has none to offer.
  const lists = await Promise.all(folders.map((folder) => listSessions(folder).catch((): SessionRow[] => [])))
  const sessionsOf = new Map(folders.map((folder, i) => [folder, lists[i]!]))

  const proposals = new Map<string, string>()
  for (const candidate of candidates) {
    const free = sessionsOf.get(candidate.folder)!.filter((row) => matches(row, candidate) && !bound.has(row.id))
    if (free.length === 1) proposals.set(candidate.paneId, free[0]!.id)
  }
  const proposed = [...proposals.values()]
  const certain = (paneId: string): string | undefined => {
    const id = proposals.get(paneId)
    return id && proposed.indexOf(id) === proposed.lastIndexOf(id) ? id : undefined
  }
  return workspaces.map((workspace) => {
    if (!workspace.panes.some((pane) => certain(pane.id))) return workspace
    const panes = workspace.panes.map((pane) => {
      const agentSessionId = certain(pane.id)
      return agentSessionId ? { ...pane, agentSessionId } : pane
    })
    return { ...workspace, panes }
  })
}
