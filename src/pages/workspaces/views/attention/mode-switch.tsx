import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { Segmented } from '#pages/kit/ui'
import { MODES, useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'

/** The modes of the main window that have a screen. */
export function ModeSwitch() {
  const mode = useChromeStore((state) => state.mode)
  const settings = useSettingsStore((state) => state.settings)
  const { screens } = usePage()
  const options = MODES.filter(({ id }) => id === 'code' || screens[id]).map(({ id, label, hint, action }) => {
    const combo = formatCombo(hotkeyFor(settings, action))
    return { value: id, label, title: combo ? `${hint} (${combo})` : hint }
  })
  return <Segmented label="Режим окна" value={mode} options={options} onChange={useChromeStore.getState().setMode} />
}
