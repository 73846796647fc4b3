import { type QuickAction, resolveQuickBar } from '#pages/harness'
import { offeredQuickActions } from '#pages/palette'
import type { AppSettings } from '#shared/settings'

/** The buttons that the title bar of the main window shows. */
export function shownQuickActions(settings: AppSettings): QuickAction[] {
  const offered = new Set(offeredQuickActions())
  return resolveQuickBar(settings).filter((action) => offered.has(action))
}
