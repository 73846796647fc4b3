import type { CommandHandlers, ListedPane, ListedWorkspace } from '#bridge'
import { endWriting, expectHome, isTyping, runCommand } from '#pages/kit/keyboard'
import { showCodeScreen } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { cutOffByArchive } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { mayPutAway, putAway } from '#pages/window/workspaces'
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

/** He may be away for hours, in which others work on there: what would be lost is to be looked at after that. */
async function untilUserLeaves(workspaceId: string): Promise<void> {
  if (!(await mayPutAway(workspaceId, true)))
    throw new Error('человек оставил окно воркспейса открытым: там несохранённые правки')
}

async function closeWorkspace(workspaceId: string) {
  await untilUserLeaves(workspaceId)
  const { panes } = workspaceOf(workspaceId)
  const left = await lostWithPanes(panes)
  await putAway(workspaceId, 'remove')
  return { ok: true as const, workspaceId, panes: panes.length, ...(left && { left }) }
}

/** What is at work there is the user's to decide about, and nobody asks him here. */
async function refuseAtWork(workspaceId: string): Promise<void> {
  const loss = await cutOffByArchive(workspaceOf(workspaceId))
  if (loss) throw new Error(`${loss} В архив не убран: дождись конца работы или попроси человека.`)
}

async function archiveWorkspace(workspaceId: string) {
  await untilUserLeaves(workspaceId)
  await refuseAtWork(workspaceId)
  await putAway(workspaceId, 'archive')
  return { ok: true as const, workspaceId, archived: true }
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

  awaitWorkspace({ workspaceId }) {
    const paneId = activePaneId(workspaceOf(workspaceId))
    endWriting()
    runCommand(() => {
      showCodeScreen()
      store().setActiveWorkspace(workspaceId)
      if (paneId) expectHome(paneId)
    })
    return { ok: true }
  },

  renameWorkspace({ workspaceId, name }) {
    workspaceOf(workspaceId)
    store().renameWorkspace(workspaceId, name)
    return { ok: true, workspaceId, name }
  },

  closeWorkspace: ({ workspaceId }) => whileAsked(closeWorkspace(workspaceId)),

  async archiveWorkspace({ workspaceId, archived }) {
    if (archived !== false) {
      // Before he is asked about pages for nothing.
      await refuseAtWork(workspaceId)
      return whileAsked(archiveWorkspace(workspaceId))
    }
    workspaceOf(workspaceId)
    const takeOut = () => store().setWorkspaceArchived(workspaceId, false)
    if (isTyping()) behindScreen(takeOut)
    else takeOut()
    return { ok: true, workspaceId, archived: false }
  },

  setWorkspaceLayout({ workspaceId, mode }) {
    workspaceOf(workspaceId)
    store().setLayoutMode(workspaceId, mode)
    return { ok: true, workspaceId, mode }
  },
} satisfies Partial<CommandHandlers>
