import type { CommandHandlers, ListedPane, ListedWorkspace } from '#bridge'
import { useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { workspaceOf } from './places.ts'

const store = () => useStore.getState()

function describeBrowser({ browser }: Pane): ListedPane['browser'] {
  if (!browser) return undefined
  const { profileId, scope, boundPaneId, tabs, activeIndex = 0 } = browser
  return { profileId, scope, boundPaneId, ...(tabs?.length && { tabs, activeIndex }) }
}

const describePane = (pane: Pane): ListedPane => {
  const { id, title, agent, model, effort, agentSessionId, conversationId, accountId, cwd } = pane
  const { customCommand, engineId } = pane
  return {
    id,
    title,
    agent,
    model,
    effort,
    agentSessionId,
    conversationId,
    accountId,
    cwd,
    customCommand: customCommand || undefined,
    engineId: engineId || undefined,
    browser: describeBrowser(pane),
  }
}

const describe = ({ id, name, root, archived, layoutMode, browserProfileId, panes }: Workspace): ListedWorkspace => ({
  id,
  name,
  root,
  archived: archived === true,
  layoutMode: layoutMode ?? 'split',
  browserProfileId: browserProfileId || undefined,
  panes: panes.map(describePane),
})

function needRoot(root: string | undefined): string {
  if (!root) throw new Error('root обязателен')
  return root
}

export const workspaceCommands = {
  list() {
    const { activeWorkspaceId, workspaces } = store()
    return { activeWorkspaceId, workspaces: workspaces.map(describe) }
  },

  createWorkspace({ name, root, panes }) {
    const folder = needRoot(root)
    if (!panes?.length) return { workspaceId: store().addWorkspace(name || folder, folder), paneIds: [] }
    const workspaceId = store().createWorkspace({
      name: name || folder,
      root: folder,
      panes: panes.map(({ agent = 'claude', model, effort, title }) => ({ agent, model, effort, title })),
    })
    return { workspaceId, paneIds: workspaceOf(workspaceId).panes.map(({ id }) => id) }
  },

  createWorkspaceBackground({ name, root }) {
    const folder = needRoot(root)
    const { activeWorkspaceId, screen, createWorkspace } = store()
    const workspaceId = createWorkspace({ name: name || folder, root: folder, panes: [] })
    // The user stays where they were.
    useStore.setState({ activeWorkspaceId, screen })
    store().persist()
    return { workspaceId }
  },

  setActiveWorkspace({ workspaceId }) {
    store().setActiveWorkspace(workspaceId)
    return { ok: true }
  },

  renameWorkspace({ workspaceId, name }) {
    workspaceOf(workspaceId)
    store().renameWorkspace(workspaceId, name)
    return { ok: true, workspaceId, name }
  },

  closeWorkspace({ workspaceId }) {
    const { panes } = workspaceOf(workspaceId)
    store().removeWorkspace(workspaceId)
    return { ok: true, workspaceId, panes: panes.length }
  },

  archiveWorkspace({ workspaceId, archived }) {
    workspaceOf(workspaceId)
    const on = archived !== false
    store().setWorkspaceArchived(workspaceId, on)
    return { ok: true, workspaceId, archived: on }
  },

  setWorkspaceLayout({ workspaceId, mode }) {
    workspaceOf(workspaceId)
    store().setLayoutMode(workspaceId, mode)
    return { ok: true, workspaceId, mode }
  },
} satisfies Partial<CommandHandlers>
