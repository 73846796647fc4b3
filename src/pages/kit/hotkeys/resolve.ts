import { isMacPlatform, isPopoutWindow } from '#pages/kit/system'
import type { AppSettings } from '#shared/programs/settings'
import { comboFromEvent, normalizeCombo, platformDefault } from '#shared/window/keys'
import { HOTKEY_ACTIONS, type HotkeyAction, hotkeyAction, type PageActionId } from './actions.ts'
import { isAltGrText } from './keyboard-layout.ts'

type Overrides = Pick<AppSettings, 'hotkeys'>

const platformDefaultFor = (action: HotkeyAction, mac: boolean): string =>
  mac ? (action.macDef ?? platformDefault(action.def, mac)) : action.def

const defaultFor = (id: string, mac: boolean): string => {
  const action = hotkeyAction(id)
  return action ? normalizeCombo(platformDefaultFor(action, mac)) : ''
}

/** The user's combination, where there is one; an empty one switches the action off. */
const overrideFor = ({ hotkeys }: Overrides, id: string): string | undefined =>
  Object.hasOwn(hotkeys, id) ? normalizeCombo(hotkeys[id] ?? '') : undefined

/** The combination in force; empty when the action has none. */
export const hotkeyFor = (settings: Overrides, id: string, mac = isMacPlatform()): string =>
  hotkeyAction(id) ? (overrideFor(settings, id) ?? defaultFor(id, mac)) : ''

export function isHotkeyCustom(settings: Overrides, id: string, mac = isMacPlatform()): boolean {
  const own = overrideFor(settings, id)
  return own !== undefined && own !== defaultFor(id, mac)
}

const isPageAction = (action: HotkeyAction): action is HotkeyAction<PageActionId> => action.kind === undefined

/** What each combination runs in this window. */
export type Bindings = ReadonlyMap<string, HotkeyAction<PageActionId>>

/** Of several actions with one combination, the first in the table gets it. */
export function resolveHotkeyMap(
  settings: Overrides & Pick<AppSettings, 'hotkeysEnabled'>,
  popout = isPopoutWindow(),
  mac = isMacPlatform(),
): Bindings {
  const map = new Map<string, HotkeyAction<PageActionId>>()
  if (settings.hotkeysEnabled === false) return map
  for (const action of HOTKEY_ACTIONS) {
    if (!isPageAction(action) || (popout && action.mainOnly)) continue
    const combo = hotkeyFor(settings, action.id, mac)
    if (combo && !map.has(combo)) map.set(combo, action)
  }
  return map
}

/** In a window of one workspace: a key with which only the main window does something. */
export const isForMainWindow = (settings: Parameters<typeof resolveHotkeyMap>[0], event: KeyboardEvent): boolean =>
  isPopoutWindow() &&
  !isAltGrText(event) &&
  resolveHotkeyMap(settings, false).get(comboFromEvent(event))?.mainOnly === true

/** Combinations that more than one action claims, with the ids of those actions. */
export function hotkeyConflicts(settings: Overrides, mac = isMacPlatform()): Map<string, string[]> {
  const claims = new Map<string, string[]>()
  for (const { id } of HOTKEY_ACTIONS) {
    const combo = hotkeyFor(settings, id, mac)
    if (combo) claims.set(combo, [...(claims.get(combo) ?? []), id])
  }
  return new Map([...claims].filter(([, ids]) => ids.length > 1))
}
