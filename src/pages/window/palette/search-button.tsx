import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import { useHotkey } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'

/** The way to the palette at the top of the sidebar. */
export function SearchButton() {
  const enabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled !== false)
  const combination = useHotkey('palette')
  const hotkey = enabled ? combination : undefined
  return (
    <button
      type="button"
      className="sidebar-search"
      {...tip('Найти панель, воркспейс, промпт или команду', hotkey)}
      onClick={() => useChromeStore.getState().openPalette()}
    >
      <Icon name="search" />
      <span>Найти или запустить</span>
      {hotkey && <kbd>{hotkey}</kbd>}
    </button>
  )
}
