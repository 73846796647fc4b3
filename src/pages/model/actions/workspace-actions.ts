import { isPopoutWindow } from '#pages/kit/system'
import { openSettings } from '#pages/model/modes'
import type { ActionId, Page } from '#pages/model/parts'
import { programsWith } from '#shared/programs/harness'
import { bumpQuickAction } from './quick-bar.ts'
import { runAction } from './run.ts'

/** The application action behind each quick action. */
const ACTION_OF: Readonly<Record<string, ActionId>> = {
  ...Object.fromEntries(programsWith('inMenus').map((program) => [`add-${program}`, `new-${program}`] as const)),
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

/** Runs a quick action on the window's workspace, without counting it. */
export function runWorkspaceAction(page: Page, id: string): void {
  const action = ACTION_OF[id]
  if (action) runAction(page, action)
  else if (id === 'settings' && !isPopoutWindow()) openSettings('appearance')
}

/** Also counts the use, by which the title bar may choose its buttons. */
export function quickWorkspaceAction(page: Page, id: string): void {
  bumpQuickAction(id)
  runWorkspaceAction(page, id)
}
