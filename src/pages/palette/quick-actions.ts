import { QUICK_ACTIONS, type QuickAction } from '#pages/harness'
import { neighbours } from './neighbours.ts'
import { actionOffered } from './runners.ts'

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

const offered = ({ id }: QuickAction): boolean => {
  const action = VIA_HOTKEY[id]
  return action ? actionOffered(action) : id === 'background' || neighbours.views.has(id)
}

/** What the user can have as a button in the title bar: the actions that lead somewhere. */
export const offeredQuickActions = (): QuickAction[] => QUICK_ACTIONS.filter(offered)
