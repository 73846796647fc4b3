import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { Segmented } from '#pages/kit/ui'
import { MODES, useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'

export function ModeSwitch() {
  const mode = useChromeStore((state) => state.mode)
  const settings = useSettingsStore((state) => state.settings)
  const options = MODES.map(({ id, label, hint, action }) => {
    const combo = formatCombo(hotkeyFor(settings, action))
    return { value: id, label, title: combo ? `${hint} (${combo})` : hint }
  })
  return <Segmented label="Режим окна" value={mode} options={options} onChange={useChromeStore.getState().setMode} />
}
