import {
  HOTKEY_ACTIONS,
  type HotkeyAction,
  hotkeyFor,
  isMouseCombo,
  normalizeCombo,
  resolveHotkeyMap,
  splitCombo,
} from '#pages/kit/hotkeys'
import type { AppSettings } from '#shared/settings'
import { actionOffered } from './runners.ts'

/** The user's combinations, with those switched off whose action isn't there: they stay free for others. */
export const offeredHotkeys = ({ hotkeys }: Pick<AppSettings, 'hotkeys'>): Record<string, string> => ({
  ...hotkeys,
  ...Object.fromEntries(HOTKEY_ACTIONS.filter(({ id }) => !actionOffered(id)).map(({ id }) => [id, ''])),
})

export interface Bindings {
  /** What each combination runs. */
  map: ReadonlyMap<string, HotkeyAction>
  /** The push-to-talk combination; empty without one. */
  ptt: string
}

export function bindingsOf(settings: Pick<AppSettings, 'hotkeys' | 'hotkeysEnabled'>, popout: boolean): Bindings {
  const { hotkeysEnabled } = settings
  const hotkeys = offeredHotkeys(settings)
  return {
    map: resolveHotkeyMap({ hotkeys, hotkeysEnabled }, popout),
    ptt: hotkeysEnabled === false ? '' : hotkeyFor({ hotkeys }, 'voice-ptt'),
  }
}

/** Keys that a web page in a browser pane gives back to the application; the others are the page's own. */
export function browserForwardCombos({ map, ptt }: Bindings): string[] {
  const forwarded = [...map.keys()].map(normalizeCombo).filter((combo) => {
    if (!combo || isMouseCombo(combo)) return false
    const { mods, key } = splitCombo(combo)
    const command = mods.includes('Ctrl') || mods.includes('Meta')
    return command && (mods.includes('Alt') || (key === 'K' && mods.includes('Shift')))
  })
  if (ptt && !isMouseCombo(ptt)) forwarded.push(normalizeCombo(ptt))
  return [...new Set(forwarded)].sort()
}
