import { bumpQuickAction, QUICK_ACTIONS, type QuickAction } from '#pages/harness'
import { isPopoutWindow } from '#pages/kit/system'
import { openSettings, useChromeStore } from '#pages/model/modes'
import { inCurrent } from './current.ts'
import { neighbours } from './neighbours.ts'
import { actionOffered, type Runner, runAction } from './runners.ts'

/** Quick actions that are actions of the application too. */
const VIA_HOTKEY: Readonly<Record<string, string>> = {
  'add-claude': 'new-claude',
  'add-codex': 'new-codex',
  'add-opencode': 'new-opencode',
  'add-shell': 'new-shell',
  'add-browser': 'new-browser',
  'add-phone': 'new-phone',
  worktree: 'worktree',
  layout: 'layout',
  tile: 'layout-tile',
  sessions: 'sessions',
  memory: 'memory',
  usage: 'usage',
  prompts: 'prompts',
  popout: 'popout',
  folder: 'folder',
}

const dialog = (name: 'sound' | 'background') => inCurrent(() => useChromeStore.getState().setWsModal(name))

const OWN: Readonly<Record<string, Runner>> = {
  sound: { offered: () => neighbours.views.has('sound'), run: dialog('sound') },
  background: { run: dialog('background') },
  command: { offered: () => neighbours.openCommand !== undefined, run: () => neighbours.openCommand?.() },
  settings: {
    offered: () => neighbours.views.has('settings') && !isPopoutWindow(),
    run: () => openSettings('appearance'),
  },
}

/** Whether the page has what the action leads to. */
export function quickActionOffered(id: string): boolean {
  const own = OWN[id]
  return own ? (own.offered?.() ?? true) : actionOffered(VIA_HOTKEY[id] ?? '')
}

/** Counts the use, by which the title bar may choose its buttons, and runs the action on the window's workspace. */
export function quickWorkspaceAction(id: string): void {
  bumpQuickAction(id)
  const own = OWN[id]
  if (!own) runAction(VIA_HOTKEY[id] ?? '')
  else if (quickActionOffered(id)) own.run()
}

/** What the user can have as a button in the title bar: the actions that lead somewhere. */
export const offeredQuickActions = (): QuickAction[] => QUICK_ACTIONS.filter(({ id }) => quickActionOffered(id))
