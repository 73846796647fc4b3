import { type AddMode, type AgentOpts, type SwitchPatch, useStore } from '#pages/model/workspaces'
import { attachments, respawnPane, wakeSleepingPane } from '#pages/programs/terminal'
import { type AgentKind, isTerminalKind, type PaneBrowser } from '#shared/window/state'
import { spawnInBackground } from './background.ts'
import { placeOf, workspaceOf } from './places.ts'

interface PaneId {
  paneId: string
}

interface NewPane {
  workspaceId: string
  agent?: AgentKind
  command?: string
  mode?: AddMode
  title?: string
  browser?: Partial<PaneBrowser>
  model?: string
  effort?: string
  engineId?: string
}

interface StoredSession {
  provider: string
  id: string
  title?: string
  conversationId?: string
}

const AGENT_OPTIONS = ['model', 'effort', 'permissionMode', 'accountId'] as const

const store = () => useStore.getState()

function addPane(wanted: NewPane, activate: boolean): string {
  const { workspaceId, command, mode = 'grid', title, browser, model, effort, engineId } = wanted
  const agent = wanted.agent ?? (command ? 'custom' : 'shell')
  return store().addPane(workspaceId, agent, mode, command, title, browser, {
    model,
    effort,
    engineId: engineId || undefined,
    ...(!activate && { activate }),
  })
}

/** Only the options that the payload names: an empty value clears one, a missing one stays. */
const namedOptions = (payload: AgentOpts): AgentOpts =>
  Object.fromEntries(
    AGENT_OPTIONS.filter((key) => payload[key] !== undefined).map((key) => [key, payload[key] || undefined]),
  )

export const paneCommands = {
  createPane({ activate, ...wanted }: NewPane & { activate?: boolean }) {
    workspaceOf(wanted.workspaceId)
    if (activate !== false) store().setActiveWorkspace(wanted.workspaceId)
    return { paneId: addPane(wanted, activate !== false) }
  },

  createPaneBackground(wanted: NewPane) {
    workspaceOf(wanted.workspaceId)
    const paneId = addPane(wanted, false)
    // Without a folder there is no pane to start.
    if (!paneId) return { paneId }
    const { workspace, pane } = placeOf(paneId)
    if (isTerminalKind(pane.agent)) spawnInBackground(workspace, pane, wanted.command)
    return { paneId, background: true }
  },

  resumeTaskSession({
    workspaceId,
    session,
    model,
    effort,
  }: {
    workspaceId: string
    session: StoredSession
    model?: string
    effort?: string
  }) {
    const workspace = store().workspaces.find(({ id }) => id === workspaceId)
    if (!workspace || workspace.archived) throw new Error('Воркспейс не найден')
    const { provider, id, title, conversationId } = session
    const { activeWorkspaceId, screen } = store()
    const paneId = store().openAgentSession(workspaceId, provider, id, title, conversationId)
    // The user stays where they were.
    useStore.setState({ activeWorkspaceId, screen })
    if (!paneId) throw new Error('Не удалось открыть сессию')
    const options = namedOptions({ model, effort: effort || undefined })
    if (Object.keys(options).length > 0) store().setPaneAgentOpts(workspaceId, paneId, options)
    return { paneId }
  },

  async ensurePane({ paneId }: PaneId) {
    const { pane } = placeOf(paneId)
    // A program started beside a view that is just opening would have another size than the view.
    await attachments.get(paneId)
    if (!isTerminalKind(pane.agent) || (await yelto.ptyHas?.(paneId))) return { ok: true, alive: true }
    // The user may have closed or changed the pane while the main process answered.
    const now = placeOf(paneId)
    if (!wakeSleepingPane(paneId)) spawnInBackground(now.workspace, now.pane)
    return { ok: true, spawned: true }
  },

  closePane({ paneId }: PaneId) {
    const workspace = store().workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))
    if (workspace) {
      yelto.ptyKill?.(paneId)
      store().removePane(workspace.id, paneId)
    }
    return { ok: true }
  },

  switchPaneAgent({
    paneId,
    patch,
    bindOnly,
    agent = patch?.agent,
  }: PaneId & { agent?: AgentKind; patch?: SwitchPatch & { agent?: AgentKind }; bindOnly?: boolean }) {
    const { workspace } = placeOf(paneId)
    if (!agent) throw new Error('нужен agent')
    if (bindOnly) {
      if (agent !== 'codex' || !patch?.agentSessionId) throw new Error('нужен ID сессии Codex')
      store().bindCodexSession(paneId, patch.agentSessionId)
      return { ok: true, paneId, respawned: false }
    }
    store().switchPaneAgent(workspace.id, paneId, agent, patch)
    // A running program can't change its agent or model.
    const respawned = respawnPane(paneId)
    const { agentSessionId, conversationId } = placeOf(paneId).pane
    return { ok: true, paneId, agent, respawned, agentSessionId, conversationId }
  },

  bindCodexSession({ paneId, sessionId }: PaneId & { sessionId: string }) {
    if (!store().workspaces.some(({ panes }) => panes.some(({ id }) => id === paneId))) {
      throw new Error(`панель ещё не загружена: ${paneId}`)
    }
    store().bindCodexSession(paneId, sessionId)
    return { ok: true }
  },

  bindConversation({ paneId, conversationId }: PaneId & { conversationId: string }) {
    store().setPaneConversation(paneId, conversationId)
    return { ok: true }
  },

  renamePane({ paneId, title }: PaneId & { title: string }) {
    const { workspace } = placeOf(paneId)
    return { ok: true, paneId, title, ...store().autoTitlePane(workspace.id, paneId, String(title ?? '')) }
  },

  setPaneOpts({ paneId, restart, ...options }: PaneId & AgentOpts & { restart?: boolean }) {
    const { workspace } = placeOf(paneId)
    store().setPaneAgentOpts(workspace.id, paneId, namedOptions(options))
    return { ok: true, paneId, restarted: restart !== false && respawnPane(paneId) }
  },

  respawnPane({ paneId }: PaneId) {
    placeOf(paneId)
    return { ok: true, paneId, restarted: respawnPane(paneId) }
  },

  focusPane({ paneId }: PaneId) {
    const { workspace } = placeOf(paneId)
    store().setActiveWorkspace(workspace.id)
    store().setActivePane(workspace.id, paneId)
    return { ok: true, paneId, workspaceId: workspace.id }
  },

  maximizePane({ paneId }: PaneId) {
    store().toggleMaximizedPane(placeOf(paneId).workspace.id, paneId)
    return { ok: true, paneId, maximized: placeOf(paneId).workspace.maximizedPaneId === paneId }
  },

  addWorktreePanes({
    workspaceId,
    agent = 'claude',
    items,
  }: {
    workspaceId: string
    agent?: AgentKind
    items?: { cwd?: string; title?: string }[]
  }) {
    const before = new Set(workspaceOf(workspaceId).panes.map(({ id }) => id))
    const copies = (items ?? []).flatMap(({ cwd, title }) => (cwd ? [{ cwd, title }] : []))
    if (copies.length === 0) throw new Error('нужен хотя бы один worktree (cwd)')
    store().addWorktreePanes(workspaceId, agent, copies)
    const added = workspaceOf(workspaceId).panes.filter(({ id }) => !before.has(id))
    return { ok: true, workspaceId, paneIds: added.map(({ id }) => id) }
  },
}
