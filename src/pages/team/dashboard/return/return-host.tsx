import { comboFromEvent, resolveHotkeyMap } from '#pages/kit/hotkeys'
import { lazyView } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'

const MODIFIERS = ['Control', 'Shift', 'Alt', 'Meta', 'CapsLock', 'NumLock', 'ScrollLock']

const ReturnScreen = lazyView(async () => (await import('./return-screen.tsx')).ReturnScreen)

export function ReturnScreenHost() {
  const info = useChromeStore(({ returnInfo }) => returnInfo)
  return info && <ReturnScreen info={info} onClose={useChromeStore.getState().closeReturn} />
}

export function toggleReturnScreen(): void {
  const { returnInfo, openReturn, closeReturn } = useChromeStore.getState()
  if (returnInfo) closeReturn()
  else openReturn({ since: Date.now(), awayMs: 0, manual: true })
}

/**
 * Any key closes the screen and goes on to its target. Bound once when the page starts, so that it always comes before
 * the hotkeys, which are bound anew with each change of theirs. The returned function ends it.
 */
export function closeReturnByKeys(): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    const { returnInfo, closeReturn } = useChromeStore.getState()
    if (!returnInfo || event.isComposing || event.repeat || MODIFIERS.includes(event.key)) return
    // The screen's own hotkey is about to close it, and would open a closed one.
    const hotkeys = resolveHotkeyMap(useSettingsStore.getState().settings)
    if (hotkeys.get(comboFromEvent(event))?.id === 'return-screen') return
    closeReturn()
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', onKeyDown, true)
  return () => removeEventListener('keydown', onKeyDown, true)
}
