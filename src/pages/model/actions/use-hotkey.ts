import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { useSettingsStore } from '#pages/model/settings'

/** The combination of an action as the user reads it, for tooltips; nothing when it has none. */
export const useHotkey = (action: string): string | undefined =>
  useSettingsStore(({ settings }) => formatCombo(hotkeyFor(settings, action))) || undefined
