import { getPopoutWorkspaceId } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { useAgentStatusStore } from '#pages/model/statuses'
import { type SwitchPatch, useStore } from '#pages/model/workspaces'
import type { AgentKind, Pane, Workspace } from '#shared/state'

/** A conversation of an agent program, as the list of sessions holds it. */
export interface StoredSession {
  id: string
  /** The program that wrote it. */
  provider: string
  title: string
  conversationId?: string
  /** The same conversation in other programs. */
  links?: readonly { provider: string; sessionId: string }[]
  cwd?: string
  gitBranch?: string
  activity?: number
  mtime: number
  background?: boolean
  lastLaunch?: { provider: string }
}

interface HandoffRequest {
  conversationId: string
  to: string
  paneId?: string
  cwd?: string
  accountId?: string
  native: { provider: string; sessionId: string }
}

export interface HandoffAnswer {
  ok: boolean
  error?: string
  conversationId?: string
  sessionId?: string
  warnings?: readonly string[]
  patch?: SwitchPatch & { agent?: AgentKind }
}

export interface OpenSessionResult {
  ok: boolean
  error?: string
  /** A pane of another workspace holds the conversation: the user decides whether to go there. */
  elsewhere?: { workspaceId: string; workspaceName: string; archived: boolean; switchAgent: boolean }
  openedIn?: { workspaceId: string; workspaceName: string }
  warnings?: readonly string[]
  cancelled?: boolean
}

export interface OpenSessionOptions {
  allowElsewhere?: boolean
  /** Writes the conversation for another program; without it a session opens only in its own. */
  handoff?(request: HandoffRequest): Promise<HandoffAnswer>
  /** Whether the caller gave up meanwhile. */
  cancelled?(): boolean
}

const kindOf = (provider: string): AgentKind => (provider === 'claude' || provider === 'codex' ? provider : 'custom')

const holds = (session: StoredSession) => (pane: Pane) =>
  (!!session.conversationId && pane.conversationId === session.conversationId) ||
  [{ provider: session.provider, sessionId: session.id }, ...(session.links ?? [])].some(
    ({ provider, sessionId }) => pane.agent === kindOf(provider) && pane.agentSessionId === sessionId,
  )

const folderKey = (path: string) =>
  path
    .replace(/[\\/]+/g, '/')
    .replace(/\/$/, '')
    .toLowerCase()

export const samePath = (a: string | undefined, b: string | undefined): boolean =>
  !!a && !!b && folderKey(a) === folderKey(b)

interface Place {
  target: Workspace
  /** For the new pane, when the workspace works elsewhere. */
  cwd?: string
}

/** The workspace that a session belongs to by its folder. */
function placeFor(session: StoredSession, workspace: Workspace, workspaces: readonly Workspace[]): Place {
  const { cwd } = session
  if (!cwd || samePath(cwd, workspace.root)) return { target: workspace }
  const owner = workspaces.find(({ archived, root }) => !archived && samePath(root, cwd))
  return owner ? { target: owner } : { target: workspace, cwd }
}

function bringUp({ id, archived }: Workspace): void {
  const { poppedOut, setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
  if (archived) setWorkspaceArchived(id, false)
  if (poppedOut.includes(id)) void yelto.popoutWorkspace?.(id)
  else setActiveWorkspace(id)
}

/** How a pane continues what the conversation bridge wrote for the program. */
function launchPatch(provider: string, { patch, sessionId }: HandoffAnswer) {
  const made = patch ?? { agentSessionId: sessionId, resume: true }
  if (provider !== 'opencode') return made
  const { opencodeCmd } = useSettingsStore.getState().settings
  return { customCommand: opencodeCmd || 'opencode', engineId: 'opencode', ...made }
}

/**
 * Shows a stored conversation in the program that the user chose: in the pane that holds it, which may have to
 * change its program, or in a new one.
 */
export async function openSessionAs(
  session: StoredSession,
  provider: string,
  workspace: Workspace,
  respawn: (paneId: string) => unknown,
  { allowElsewhere, handoff, cancelled }: OpenSessionOptions = {},
): Promise<OpenSessionResult> {
  const store = useStore.getState()
  const kind = kindOf(provider)
  const isHolder = holds(session)
  const owner = [workspace, ...store.workspaces].find(({ panes }) => panes.some(isHolder))
  const pane = owner?.panes.find(isHolder)

  if (owner && pane) {
    if (owner.id !== workspace.id && !allowElsewhere) {
      const { id: workspaceId, name: workspaceName, archived = false } = owner
      return { ok: false, elsewhere: { workspaceId, workspaceName, archived, switchAgent: pane.agent !== kind } }
    }
    if (pane.agent === kind) {
      const sessionId = pane.agentSessionId ?? session.id
      store.openAgentSession(owner.id, provider, sessionId, session.title, session.conversationId)
      return { ok: true }
    }
    const status = useAgentStatusStore.getState().statuses[pane.id]?.status
    if (status === 'working' || status === 'waiting') {
      return {
        ok: false,
        error: 'Дождитесь завершения текущего хода или остановите агента перед переключением.',
      }
    }
    if (store.poppedOut.includes(owner.id) && getPopoutWorkspaceId() !== owner.id) {
      void yelto.popoutWorkspace?.(owner.id)
      return { ok: false, error: 'Сессия открыта в отдельном окне. Переключите агента в том окне.' }
    }
  }

  const place: Place = owner ? { target: owner } : placeFor(session, workspace, store.workspaces)

  function openNew(sessionId: string, conversationId: string | undefined): OpenSessionResult {
    const { target, cwd } = place
    store.openAgentSession(target.id, provider, sessionId, session.title, conversationId, cwd)
    if (target.id === workspace.id) return { ok: true }
    bringUp(target)
    return { ok: true, openedIn: { workspaceId: target.id, workspaceName: target.name } }
  }

  const { conversationId } = session
  if (!handoff || !conversationId) {
    if (provider === session.provider) return openNew(session.id, conversationId)
    return { ok: false, error: 'Перенос сессий доступен после обновления приложения' }
  }

  const answer = await handoff({
    conversationId,
    to: provider,
    paneId: pane?.id,
    cwd: pane?.cwd || owner?.root || place.cwd || place.target.root,
    accountId: pane?.accountId,
    native: { provider: session.provider, sessionId: session.id },
  })
  if (cancelled?.()) return { ok: false, cancelled: true }
  if (!answer.ok || !answer.sessionId) return { ok: false, error: answer.error || 'Не удалось открыть историю.' }
  const { sessionId, warnings } = answer
  const newConversation = answer.conversationId ?? conversationId
  if (!owner || !pane) return { ...openNew(sessionId, newConversation), warnings }

  const patch = launchPatch(provider, answer)
  store.setPaneConversation(pane.id, newConversation)
  store.switchPaneAgent(owner.id, pane.id, patch.agent ?? kind, patch)
  bringUp(owner)
  store.setActivePane(owner.id, pane.id)
  respawn(pane.id)
  return { ok: true, warnings }
}
