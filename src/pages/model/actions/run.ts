import { hotkeyAction } from '#pages/kit/hotkeys'
import { isPopoutWindow, record } from '#pages/kit/system'
import type { ActionId, Page } from '#pages/model/parts'

/**
 * Answers whether the action ran, which it also does when it finds nothing to act on. A window of one workspace refuses
 * what only the main one has.
 */
export function runAction({ actions }: Page, id: ActionId): boolean {
  if (hotkeyAction(id)?.mainOnly && isPopoutWindow()) return false
  actions[id]()
  return true
}

export function runHotkeyAction(page: Page, id: ActionId): void {
  if (runAction(page, id)) record('hotkey_used', { id })
}
