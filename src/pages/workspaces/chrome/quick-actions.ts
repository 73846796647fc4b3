import { getPopoutWorkspaceId } from '#pages/shell/entry'
import { type DrawerTab, openSettings, useChromeStore, useSettingsOpen } from '#pages/shell/modes'
import type { AgentKind, Workspace } from '#shared/state'
import { useStore } from '../store/index.ts'
import { around } from '../views/around.ts'
import { offeredKinds } from '../views/index.ts'
import { frame } from './frame.ts'
import { showCodeScreen } from './goto-pane.ts'

interface QuickAction {
  /** Whether the page has what the action needs. */
  offered?(): boolean
  run(workspace: Workspace): void
}

const inPopout = (): boolean => getPopoutWorkspaceId() !== null

function showWorkspace({ id }: Workspace): void {
  if (inPopout()) return
  showCodeScreen()
  useStore.getState().setActiveWorkspace(id)
}

function isOnScreen({ id }: Workspace): boolean {
  const { screen, activeWorkspaceId } = useStore.getState()
  const { open, peek } = useSettingsOpen.getState()
  const shown = useChromeStore.getState().mode === 'code' && (!open || peek) && screen === 'workspace'
  return inPopout() || (shown && activeWorkspaceId === id)
}

const add = (kind: AgentKind): QuickAction => ({
  offered: () => offeredKinds().includes(kind),
  run(workspace) {
    showWorkspace(workspace)
    frame.openPane(workspace, kind)
  },
})

const drawer = (tab: DrawerTab): QuickAction => ({
  offered: () => frame.has(tab),
  run: () => useChromeStore.getState().toggleDrawer(tab),
})

const dialog = (name: 'worktree' | 'sound' | 'background', offered = () => true): QuickAction => ({
  offered,
  run(workspace) {
    showWorkspace(workspace)
    useChromeStore.getState().setWsModal(name)
  },
})

/** What the workspace menu and the buttons of the title bar do, by the ids that the settings keep. */
const QUICK_ACTIONS: Readonly<Record<string, QuickAction>> = {
  'add-claude': add('claude'),
  'add-codex': add('codex'),
  'add-opencode': {
    run(workspace) {
      showWorkspace(workspace)
      frame.launchEngine(workspace.id, 'opencode')
    },
  },
  'add-shell': add('shell'),
  'add-browser': add('browser'),
  'add-phone': add('phone'),
  worktree: dialog('worktree', () => around.WorktreeModal !== undefined),
  layout: {
    run(workspace) {
      const next = workspace.layoutMode === 'canvas' ? 'split' : 'canvas'
      if (isOnScreen(workspace)) useStore.getState().setLayoutMode(workspace.id, next)
    },
  },
  tile: {
    run(workspace) {
      if (isOnScreen(workspace) && workspace.panes.length > 0) useStore.getState().fitWorkspacePanes(workspace.id)
    },
  },
  sessions: drawer('sessions'),
  memory: drawer('memory'),
  usage: drawer('usage'),
  prompts: {
    offered: () => around.PromptLibrary !== undefined,
    run(workspace) {
      showWorkspace(workspace)
      useChromeStore.getState().setPromptsOpen(true)
    },
  },
  popout: {
    run({ id }) {
      void (inPopout() ? globalThis.yelto?.dockWorkspace?.(id) : globalThis.yelto?.popoutWorkspace?.(id))
    },
  },
  folder: { run: openFolder },
  sound: dialog('sound', () => around.SoundPicker !== undefined),
  background: dialog('background'),
  command: { offered: () => frame.has('command'), run: () => frame.openCommand() },
  settings: {
    offered: () => !inPopout() && frame.has('settings'),
    run: () => openSettings('appearance'),
  },
}

export function openFolder({ root }: Workspace): void {
  if (root) void globalThis.yelto?.openPath?.(root)
}

export const quickActionOffered = (id: string): boolean => {
  const action = QUICK_ACTIONS[id]
  return !!action && (action.offered?.() ?? true)
}

/** The workspace that this window is about. */
export function windowWorkspace(): Workspace | undefined {
  const { workspaces, activeWorkspaceId } = useStore.getState()
  const popout = getPopoutWorkspaceId()
  const workspace = workspaces.find(({ id }) => id === (popout ?? activeWorkspaceId))
  return popout === null && workspace?.archived ? undefined : workspace
}

/** Counts the use, by which the title bar may choose its buttons, and runs the action. */
export function quickWorkspaceAction(id: string): void {
  frame.countQuickAction(id)
  const workspace = windowWorkspace()
  if (workspace && quickActionOffered(id)) QUICK_ACTIONS[id]?.run(workspace)
}
