import type { CommandHandlers, CommandPayload } from '#bridge'
import { isTyping } from '#pages/kit/keyboard'
import { mayLeavePages } from '#pages/model/browser'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { findPane, type PanePlace } from '#pages/model/records'
import { drawsWorkspace, useStore } from '#pages/model/workspaces'
import { placeFor, switchPane } from '#pages/programs/conversations'
import { attachments, keepDraft, respawnPane, wakeSleepingPane } from '#pages/programs/terminal'
import { type AgentOpts, isTerminalKind } from '#shared/window/state'
import { spawnInBackground } from './background.ts'
import { lostWithPanes } from './lost-with-panes.ts'
import { behindScreen, isInView, openWorkspaceOf, placeOf, show, workspaceOf } from './places.ts'
import { whileAsked } from './while-asked.ts'

const AGENT_OPTIONS = ['model', 'effort', 'permissionMode', 'accountId', 'changedAtLimit'] as const

const store = () => useStore.getState()

function addPane(wanted: CommandPayload<'createPaneBackground'>, activate: boolean): string {
  const { workspaceId, command, mode = 'grid', title, browser, model, effort, engineId } = wanted
  const agent = wanted.agent ?? (command ? 'custom' : 'shell')
  const paneId = store().addPane(workspaceId, agent, mode, command, title, browser, {
    model,
    effort,
    engineId: engineId || undefined,
    ...(!activate && { activate }),
  })
  if (!paneId) throw new Error('у воркспейса ещё нет папки: пусть человек выберет её на экране воркспейса')
  return paneId
}

/** Only the options that the payload names: an empty value clears one, a missing one stays. */
const namedOptions = (payload: AgentOpts): AgentOpts =>
  Object.fromEntries(
    AGENT_OPTIONS.filter((key) => payload[key] !== undefined).map((key) => [key, payload[key] || undefined]),
  )

function addUnseenPane(wanted: CommandPayload<'createPaneBackground'>): string {
  const paneId = addPane(wanted, false)
  const { workspace, pane } = placeOf(paneId)
  if (isTerminalKind(pane.agent)) spawnInBackground(workspace, pane, wanted.command)
  return paneId
}

/** Nothing may start in an archive: whoever wants a program there is told that the pane is closed. */
function openPlaceOf(paneId: string): PanePlace {
  const place = placeOf(paneId)
  if (place.workspace.archived) throw new Error(`панель не найдена: ${paneId}`)
  return place
}

async function closePane(paneId: string) {
  const place = findPane(store().workspaces, paneId)
  if (place && !(await mayLeavePages([place.pane], true)))
    throw new Error('человек оставил панель открытой: на её странице есть несохранённое')
  const left = place && (await lostWithPanes([place.pane]))
  const workspace = store().workspaces.find(({ panes }) => panes.some(({ id }) => id === paneId))
  if (workspace) {
    yelto.ptyKill(paneId)
    store().removePane(workspace.id, paneId)
  }
  return { ok: true as const, ...(left && { left }) }
}

export const paneCommands = {
  createPane({ activate = true, ...wanted }) {
    const { id } = openWorkspaceOf(wanted.workspaceId)
    if (activate && isTyping() && !isInView(id)) return { paneId: addUnseenPane(wanted) }
    const takesFocus = activate && !isTyping()
    // Another window that shows the workspace has the pane at once, and stays where it is.
    if (takesFocus && drawsWorkspace(id)) store().setActiveWorkspace(id)
    return { paneId: addPane(wanted, takesFocus) }
  },

  createPaneBackground(wanted) {
    openWorkspaceOf(wanted.workspaceId)
    return { paneId: addUnseenPane(wanted), background: true }
  },

  async resumeTaskSession({ workspaceId, session, model, effort }) {
    const workspace = store().workspaces.find(({ id }) => id === workspaceId)
    if (!workspace || workspace.archived) throw new Error('Воркспейс не найден')
    const { provider, id, title, conversationId, accountId } = session
    // Its work may lie only in the copy of the project in which it began.
    const { cwd } = await placeFor(session, workspace)
    const paneId = behindScreen(() =>
      store().openAgentSession(workspaceId, provider, id, title, conversationId, cwd, { activate: false, accountId }),
    )
    if (!paneId) throw new Error('Не удалось открыть сессию')
    const options = namedOptions({ model, effort: effort || undefined })
    if (Object.keys(options).length > 0) store().setPaneAgentOpts(workspaceId, paneId, options)
    return { paneId }
  },

  async ensurePane({ paneId, draft }) {
    const { pane } = openPlaceOf(paneId)
    // A program started beside a view that is just opening would have another size than the view.
    await attachments.get(paneId)
    if (!isTerminalKind(pane.agent) || (await yelto.ptyHas(paneId))) return { ok: true, alive: true }
    // The user may have closed or changed the pane while the main process answered.
    const now = openPlaceOf(paneId)
    if (draft) keepDraft(paneId, draft)
    if (!wakeSleepingPane(paneId)) spawnInBackground(now.workspace, now.pane)
    return { ok: true, spawned: true }
  },

  closePane: ({ paneId }) => whileAsked(closePane(paneId)),

  switchPaneAgent({ paneId, patch, bindOnly, agent = patch?.agent }) {
    const { workspace } = placeOf(paneId)
    if (!agent) throw new Error('нужен agent')
    if (bindOnly) {
      if (agent !== 'codex' || !patch?.agentSessionId) throw new Error('нужен ID сессии Codex')
      store().bindCodexSession(paneId, patch.agentSessionId)
      return { ok: true, paneId, respawned: false }
    }
    if (patch) store().switchPaneAgent(workspace.id, paneId, agent, patch)
    else switchPane(workspace.id, paneId, { agent })
    // A running program can't change its agent or model.
    const respawned = respawnPane(paneId)
    const { agentSessionId, conversationId } = placeOf(paneId).pane
    return { ok: true, paneId, agent, respawned, agentSessionId, conversationId }
  },

  bindCodexSession({ paneId, sessionId, copyOf, goesOn }) {
    if (!store().workspaces.some(({ panes }) => panes.some(({ id }) => id === paneId))) {
      throw new Error(`панель ещё не загружена: ${paneId}`)
    }
    store().bindCodexSession(paneId, sessionId, goesOn ? placeOf(paneId).pane.copyOf : copyOf)
    return { ok: true }
  },

  bindConversation({ paneId, conversationId }) {
    store().setPaneConversation(paneId, conversationId)
    return { ok: true }
  },

  renamePane({ paneId, title, byUser }) {
    const { workspace } = placeOf(paneId)
    if (byUser) {
      store().renamePane(workspace.id, paneId, title)
      return { ok: true, paneId, title, applied: true, locked: false }
    }
    return { ok: true, paneId, title, ...store().autoTitlePane(workspace.id, paneId, title) }
  },

  setPaneOpts({ paneId, restart, inUse, ...options }) {
    const { workspace } = placeOf(paneId)
    store().setPaneAgentOpts(workspace.id, paneId, namedOptions(options))
    if (inUse) usePaneRuntimeStore.getState().noteOptions(paneId, options)
    return { ok: true, paneId, restarted: restart !== false && respawnPane(paneId) }
  },

  respawnPane({ paneId }) {
    placeOf(paneId)
    return { ok: true, paneId, restarted: respawnPane(paneId) }
  },

  focusPane({ paneId }) {
    const { workspace } = placeOf(paneId)
    if (isTyping()) return { ok: true, paneId, workspaceId: workspace.id, shown: false }
    show(workspace.id, paneId)
    return { ok: true, paneId, workspaceId: workspace.id, shown: true }
  },

  maximizePane({ paneId }) {
    const { workspace } = placeOf(paneId)
    // The maximized pane would cover the one in which the user types.
    const shown = !isTyping() || workspace.activePaneId === paneId
    if (shown) store().toggleMaximizedPane(workspace.id, paneId)
    return { ok: true, paneId, maximized: placeOf(paneId).workspace.maximizedPaneId === paneId, shown }
  },

  addWorktreePanes({ workspaceId, agent = 'claude', items }) {
    const before = new Set(openWorkspaceOf(workspaceId).panes.map(({ id }) => id))
    const copies = (items ?? []).flatMap(({ cwd, title }) => (cwd ? [{ cwd, title }] : []))
    if (copies.length === 0) throw new Error('нужен хотя бы один worktree (cwd)')
    store().addWorktreePanes(workspaceId, agent, copies, !isTyping())
    const added = workspaceOf(workspaceId).panes.filter(({ id }) => !before.has(id))
    return { ok: true, workspaceId, paneIds: added.map(({ id }) => id) }
  },
} satisfies Partial<CommandHandlers>
