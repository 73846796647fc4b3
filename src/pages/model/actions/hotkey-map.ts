import { HOTKEY_ACTIONS, type HotkeyAction, isMouseCombo, normalizeCombo, resolveHotkeyMap } from '#pages/kit/hotkeys'
import type { Page } from '#pages/model/parts'
import { forwardsToApp } from '#shared/keys'
import type { AppSettings } from '#shared/settings'
import { actionOffered } from './run.ts'

/** The user's combinations, with those switched off whose action isn't there: they stay free for others. */
export const offeredHotkeys = (page: Page, { hotkeys }: Pick<AppSettings, 'hotkeys'>): Record<string, string> => ({
  ...hotkeys,
  ...Object.fromEntries(HOTKEY_ACTIONS.filter(({ id }) => !actionOffered(page, id)).map(({ id }) => [id, ''])),
})

/** What each combination runs. */
export type Bindings = ReadonlyMap<string, HotkeyAction>

export const bindingsOf = (
  page: Page,
  settings: Pick<AppSettings, 'hotkeys' | 'hotkeysEnabled'>,
  popout: boolean,
): Bindings =>
  resolveHotkeyMap({ hotkeys: offeredHotkeys(page, settings), hotkeysEnabled: settings.hotkeysEnabled }, popout)

/** Keys that a web page in a browser pane gives back to the application; the others are the page's own. */
export function browserForwardCombos(bindings: Bindings, talkCombo: string): string[] {
  const combos = new Set([...bindings.keys(), ...(talkCombo ? [talkCombo] : [])].map(normalizeCombo))
  return [...combos].filter((combo) => !isMouseCombo(combo) && forwardsToApp(combo, combos, talkCombo)).sort()
}
