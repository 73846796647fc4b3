import { record } from '#pages/kit/system'
import {
  areaBounds,
  type Direction,
  firstPaneId,
  insertEqualGrid,
  layoutMetrics,
  normalizeLayout,
  splitPaneEven,
} from '#pages/model/layout'
import { activePaneId, newPaneGeom, patchWorkspace, syncTiledCanvas } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { folderKey } from '#shared/base'
import { programCommand } from '#shared/programs/harness'
import { agentForProvider, type ProviderId } from '#shared/programs/sessions'
import {
  type AddMode,
  isTerminalKind,
  type Pane,
  type PaneBrowser,
  type PaneKind,
  uid,
  type Workspace,
} from '#shared/window/state'
import { raised } from './arrange.ts'
import {
  accountFor,
  announceFresh,
  type LaunchSpec,
  newPane,
  releasePane,
  titleFor,
  withoutPanes,
} from './pane-records.ts'
import { changeWorkspace, type GetStore, type SetStore, workspaceById } from './state.ts'

export interface PaneActions {
  /** Adds a pane; answers its id, or the empty text for a workspace without a folder. */
  addPane(
    workspaceId: string,
    agent: PaneKind,
    mode?: AddMode,
    command?: string,
    title?: string,
    browser?: Partial<PaneBrowser>,
    spec?: LaunchSpec,
  ): string
  /** Removes a pane. Its process is the caller's to end, before this. */
  removePane(workspaceId: string, paneId: string): void
  /**
   * Shows an agent program's session, unless `activate` is false: the pane that holds it, or a new one that resumes it.
   * `accountId`: the account on which it ran, when that was not the usual one.
   */
  openAgentSession(
    workspaceId: string,
    provider: ProviderId,
    sessionId: string,
    title?: string,
    conversationId?: string,
    cwd?: string,
    how?: { activate?: boolean; accountId?: string },
  ): string
  openClaudeSession(workspaceId: string, sessionId: string, title?: string): string
  /** Adds one agent pane per new working copy of the project. */
  addWorktreePanes(
    workspaceId: string,
    agent: PaneKind,
    items: { cwd: string; title?: string }[],
    activate?: boolean,
  ): void
  /** Closes the panes that work in a folder or below it; answers their number. */
  removePanesUnderCwd(workspaceId: string, folder: string): number
}

/** The tree of a workspace, holding exactly its panes before another one joins. */
const repaired = (workspace: Workspace): Workspace => ({
  ...workspace,
  layout: normalizeLayout(
    workspace.layout,
    workspace.panes.map((pane) => pane.id),
    areaBounds(workspace.id),
    layoutMetrics(),
  ),
})

/** The workspace with one more pane, beside the target: in a new even grid, or in a part of the target's place. */
function withPane(workspace: Workspace, pane: Pane, target: string | undefined, splits?: Direction): Workspace {
  const { layout } = workspace
  const place =
    splits && layout && target
      ? { layout: splitPaneEven(layout, target, pane.id, splits), layoutAuto: false as const }
      : { layout: insertEqualGrid(workspace, pane.id, target), layoutAuto: undefined }
  return { ...workspace, ...place, panes: [...workspace.panes, pane], updatedAt: Date.now() }
}

/** A pane that takes the focus ends the full-area view of another, or it would stand unseen behind it. */
const focused = (workspace: Workspace, paneId: string): Workspace =>
  syncTiledCanvas({ ...workspace, activePaneId: paneId, maximizedPaneId: undefined })

/**
 * The user goes on where he is, beside the new panes; only the first one of a workspace takes the focus. On a full canvas
 * they would cover what he writes, and a covered web page would get none of his keys.
 */
function behind(workspace: Workspace, paneId: string, before: Workspace): Workspace {
  const active = activePaneId(before) ?? paneId
  const next = syncTiledCanvas({ ...workspace, activePaneId: active })
  return next.layoutMode === 'canvas' ? raised(next, active) : next
}

export function paneActions(set: SetStore, get: GetStore): PaneActions {
  const close = (workspaceId: string, gone: ReadonlySet<string>): void => {
    set(({ mainCanvas, workspaces }) => ({
      mainCanvas: mainCanvas.filter((item) => !gone.has(item.paneId)),
      workspaces: patchWorkspace(workspaces, workspaceId, (workspace) => withoutPanes(workspace, gone)),
    }))
    get().persist()
  }

  return {
    addPane(workspaceId, agent, mode = 'grid', command, title, browser, spec = {}) {
      const present = workspaceById(get(), workspaceId)
      if (!present?.root) return ''
      const workspace = repaired(present)
      const pane = newPane(workspace, agent, command, title, browser, spec)
      if (isTerminalKind(agent)) announceFresh(pane.id)
      const { activePaneId, panes, layout } = workspace
      const beside = panes.some(({ id }) => id === spec.nextTo) ? spec.nextTo : (activePaneId ?? firstPaneId(layout))
      const next = {
        ...withPane(workspace, pane, mode === 'grid' ? activePaneId : beside, spec.splits),
        folderSetupPending: false,
      }
      changeWorkspace(set, workspaceId, () => (spec.activate === false ? behind : focused)(next, pane.id, present))
      get().persist()
      record('pane_added', { agent })
      return pane.id
    },

    removePane(workspaceId, paneId) {
      const pane = workspaceById(get(), workspaceId)?.panes.find(({ id }) => id === paneId)
      if (pane) releasePane(pane)
      close(workspaceId, new Set([paneId]))
      record('pane_removed', { agent: pane?.agent })
      yelto.scrollbackDelete(paneId)
    },

    openAgentSession(
      workspaceId,
      provider,
      sessionId,
      title,
      conversationId,
      cwd,
      { activate = true, accountId } = {},
    ) {
      const agent = agentForProvider(provider)
      const holds = (pane: Pane): boolean =>
        (pane.agent === agent && [pane.agentSessionId, pane.copyOf].includes(sessionId)) ||
        (!!conversationId && pane.conversationId === conversationId)
      const owner = get().workspaces.find(({ panes }) => panes.some(holds))
      const holder = owner?.panes.find(holds)
      if (owner && holder) {
        const store = get()
        if (conversationId && !holder.conversationId) store.setPaneConversation(holder.id, conversationId)
        if (activate) store.gotoPane(owner.id, holder.id)
        else if (owner.archived) store.setWorkspaceArchived(owner.id, false)
        return holder.id
      }

      const present = workspaceById(get(), workspaceId)
      if (!present) return ''
      const workspace = repaired(present)
      const pane: Pane = {
        id: uid(),
        title: titleFor(agent, title),
        agent,
        geom: newPaneGeom(workspace),
        agentSessionId: sessionId,
      }
      if (agent === 'custom' && provider !== 'generic') {
        pane.customCommand = programCommand(provider, useSettingsStore.getState().settings)
        pane.engineId = provider
      }
      pane.accountId = accountId || accountFor(workspace, pane)
      if (conversationId) pane.conversationId = conversationId
      if (cwd) pane.cwd = cwd
      const next = withPane(workspace, pane, workspace.activePaneId)
      changeWorkspace(set, workspaceId, () => (activate ? focused : behind)(next, pane.id, present))
      get().persist()
      record(provider === 'claude' ? 'claude_session_resumed' : 'agent_session_resumed', { agent })
      return pane.id
    },

    openClaudeSession: (workspaceId, sessionId, title) =>
      get().openAgentSession(workspaceId, 'claude', sessionId, title),

    addWorktreePanes(workspaceId, agent, items, activate = true) {
      const present = workspaceById(get(), workspaceId)
      if (!present || items.length === 0) return
      let workspace = repaired(present)
      let last = present.activePaneId
      for (const { cwd, title } of items) {
        const pane = { ...newPane(workspace, agent, undefined, title, undefined, {}), cwd }
        announceFresh(pane.id)
        workspace = withPane(workspace, pane, last)
        last = pane.id
      }
      changeWorkspace(set, workspaceId, () => (activate ? focused : behind)(workspace, last!, present))
      get().persist()
      record('worktrees_created', { count: items.length, agent })
    },

    removePanesUnderCwd(workspaceId, folder) {
      const key = folderKey(folder)
      const isUnder = (cwd: string): boolean => folderKey(cwd) === key || folderKey(cwd).startsWith(`${key}/`)
      const victims = key
        ? (workspaceById(get(), workspaceId)?.panes ?? []).filter((pane) => pane.cwd && isUnder(pane.cwd))
        : []
      if (victims.length === 0) return 0
      for (const pane of victims) {
        releasePane(pane)
        yelto.ptyKill(pane.id)
        yelto.scrollbackDelete(pane.id)
      }
      close(workspaceId, new Set(victims.map((pane) => pane.id)))
      return victims.length
    },
  }
}
