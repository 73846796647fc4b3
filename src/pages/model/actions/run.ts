import { hotkeyAction } from '#pages/kit/hotkeys'
import { isPopoutWindow, record } from '#pages/kit/system'
import type { ActionId, Page } from '#pages/model/parts'

/** Whether this application can do it at all; a window of one workspace may still refuse. */
export function actionOffered({ actions }: Page, id: ActionId): boolean {
  // The main process itself hears the screenshot key, also while no window has the focus.
  if (id === 'shot') return yelto.shotHotkeys !== undefined
  // Its press and its release do different things, so it has no action that could run.
  if (id === 'voice-ptt') return yelto.sttStart !== undefined
  return id in actions
}

/** Answers whether the action ran, which it also does when it finds nothing to act on. */
export function runAction({ actions }: Page, id: ActionId): boolean {
  const run = actions[id]
  if (!run || (hotkeyAction(id)?.mainOnly && isPopoutWindow())) return false
  run()
  return true
}

export function runHotkeyAction(page: Page, id: ActionId): void {
  if (runAction(page, id)) record('hotkey_used', { id })
}
