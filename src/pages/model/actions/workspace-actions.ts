import { isPopoutWindow } from '#pages/kit/system'
import { openSettings } from '#pages/model/modes'
import type { ActionId, Page } from '#pages/model/parts'
import type { AppSettings } from '#shared/settings'
import { bumpQuickAction, QUICK_ACTIONS, type QuickAction, resolveQuickBar } from './quick-bar.ts'
import { actionOffered, runAction } from './run.ts'

/** The application action behind each quick action. */
const ACTION_OF: Readonly<Record<string, ActionId>> = {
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
  sound: 'sound',
  background: 'background',
  command: 'command',
  popout: 'popout',
  folder: 'folder',
}

/** Whether the page has what the quick action leads to. */
export function quickActionOffered(page: Page, id: string): boolean {
  if (id === 'settings') return 'appearance' in page.settingsPages && !isPopoutWindow()
  const action = ACTION_OF[id]
  return action !== undefined && actionOffered(page, action)
}

/** Runs a quick action on the window's workspace, without counting it. */
export function runWorkspaceAction(page: Page, id: string): void {
  const action = ACTION_OF[id]
  if (action) runAction(page, action)
  else if (id === 'settings' && quickActionOffered(page, id)) openSettings('appearance')
}

/** Also counts the use, by which the title bar may choose its buttons. */
export function quickWorkspaceAction(page: Page, id: string): void {
  bumpQuickAction(id)
  runWorkspaceAction(page, id)
}

/** What the user can have as a button in the title bar: the actions that lead somewhere. */
export const offeredQuickActions = (page: Page): QuickAction[] =>
  QUICK_ACTIONS.filter(({ id }) => quickActionOffered(page, id))

/** The buttons that the title bar shows. */
export const shownQuickActions = (page: Page, settings: AppSettings, popout = false): QuickAction[] =>
  resolveQuickBar(settings, popout, (id) => quickActionOffered(page, id))
