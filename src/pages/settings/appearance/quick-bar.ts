import { type QuickAction, resolveQuickBar } from '#pages/harness'
import { quickActionOffered } from '#pages/palette'
import type { AppSettings } from '#shared/settings'

/** The buttons that the title bar of the main window shows. */
export function shownQuickActions(settings: AppSettings): QuickAction[] {
  return resolveQuickBar(settings, false, quickActionOffered)
}
