import type { CommandHandlers, ListedPane, ListedWorkspace } from '#bridge'
import { isTyping } from '#pages/kit/keyboard'
import { cutOffByArchive } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { putAway } from '#pages/window/workspaces'
import { isTerminalKind, type Pane, type Workspace } from '#shared/window/state'
import { spawnInBackground } from './background.ts'
import { lostWithPanes } from './lost-with-panes.ts'
import { behindScreen, comeForward, show, workspaceOf } from './places.ts'
import { whileAsked } from './while-asked.ts'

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

async function takeAway(workspaceId: string, how: 'archive' | 'remove'): Promise<void> {
  if (!(await whileAsked(putAway(workspaceId, how))))
    throw new Error('человек оставил окно воркспейса открытым: там несохранённые правки')
}

/** Starts the programs of a workspace that no window shows. */
function startUnseen(workspaceId: string): string {
  const workspace = workspaceOf(workspaceId)
  for (const pane of workspace.panes) if (isTerminalKind(pane.agent)) spawnInBackground(workspace, pane)
  return workspaceId
}

export const workspaceCommands = {
  list() {
    const { activeWorkspaceId, workspaces } = store()
    return { activeWorkspaceId, workspaces: workspaces.map(describe) }
  },

  createWorkspace({ name, root, panes }) {
    const folder = needRoot(root)
    const specs = panes?.map(({ agent = 'claude', model, effort, title }) => ({ agent, model, effort, title }))
    const create = () =>
      specs?.length
        ? store().createWorkspace({ name: name || folder, root: folder, panes: specs })
        : store().addWorkspace(name || folder, folder)
    const typing = isTyping()
    const workspaceId = typing ? startUnseen(behindScreen(create)) : create()
    if (!typing) comeForward()
    return { workspaceId, paneIds: specs?.length ? workspaceOf(workspaceId).panes.map(({ id }) => id) : [] }
  },

  createWorkspaceBackground({ name, root }) {
    const folder = needRoot(root)
    const spec = { name: name || folder, root: folder, panes: [] }
    return { workspaceId: behindScreen(() => store().createWorkspace(spec)) }
  },

  setActiveWorkspace({ workspaceId }) {
    if (isTyping()) return { ok: true, shown: false }
    show(workspaceId)
    return { ok: true, shown: true }
  },

  renameWorkspace({ workspaceId, name }) {
    workspaceOf(workspaceId)
    store().renameWorkspace(workspaceId, name)
    return { ok: true, workspaceId, name }
  },

  async closeWorkspace({ workspaceId }) {
    const { panes } = workspaceOf(workspaceId)
    const left = await lostWithPanes(panes)
    await takeAway(workspaceId, 'remove')
    return { ok: true, workspaceId, panes: panes.length, ...(left && { left }) }
  },

  async archiveWorkspace({ workspaceId, archived }) {
    const workspace = workspaceOf(workspaceId)
    const on = archived !== false
    const loss = on && (await cutOffByArchive(workspace))
    // That is the user's to decide, and nobody asks him here.
    if (loss) throw new Error(`${loss} В архив не убран: дождись конца работы или попроси человека.`)
    const takeOut = () => store().setWorkspaceArchived(workspaceId, false)
    if (on) await takeAway(workspaceId, 'archive')
    else if (isTyping()) behindScreen(takeOut)
    else takeOut()
    return { ok: true, workspaceId, archived: on }
  },

  setWorkspaceLayout({ workspaceId, mode }) {
    workspaceOf(workspaceId)
    store().setLayoutMode(workspaceId, mode)
    return { ok: true, workspaceId, mode }
  },
} satisfies Partial<CommandHandlers>
