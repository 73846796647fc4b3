import { comboFromEvent, consume, hotkeyFor, resolveHotkeyMap } from '#pages/kit/hotkeys'
import { lazyView } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useAgentStatusStore } from '#pages/model/statuses'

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

/** The agent behind the screen that has the keyboard asks something: a single key may be the answer. */
function isAsked(): boolean {
  const pane = document.activeElement?.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId
  return pane !== undefined && useAgentStatusStore.getState().statuses[pane]?.status === 'waiting'
}

/** A part of a text, also where an input method makes one of several keys. */
const isLetter = ({ key, target }: KeyboardEvent): boolean =>
  ([...key].length === 1 || key === 'Dead' || key === 'Process') &&
  !(key === ' ' && target instanceof Element && target.matches('button'))

/**
 * Any key closes the screen. What lies behind it can't be seen, so only a text that the user writes on reaches it, and no
 * key that would send a line, press a button or answer a question. Bound once when the page starts, so that it always
 * comes before the hotkeys, which are bound anew with each change of theirs. The returned function ends it.
 */
export function closeReturnByKeys(): () => void {
  /** The key that closed the screen, while it is down. */
  let closedBy: string | undefined

  function onKeyDown(event: KeyboardEvent): void {
    if (event.repeat && event.code === closedBy) {
      consume(event)
      return
    }
    closedBy = undefined
    const { returnInfo, closeReturn } = useChromeStore.getState()
    if (!returnInfo || event.isComposing || event.repeat || MODIFIERS.includes(event.key)) return
    const { settings } = useSettingsStore.getState()
    const combo = comboFromEvent(event)
    const action = resolveHotkeyMap(settings).get(combo)
    // The screen's own hotkey is about to close it, and would open a closed one.
    if (action?.id === 'return-screen') return
    closeReturn()
    // "Close" was meant for the screen, not for a pane behind it.
    const isHotkey = action
      ? action.id !== 'pane-close'
      : settings.hotkeysEnabled && combo === hotkeyFor(settings, 'voice-ptt')
    const isCommand = event.ctrlKey || event.altKey || event.metaKey
    if (isHotkey || (!action && !isAsked() && (isCommand || isLetter(event)))) return
    closedBy = event.code
    consume(event)
  }
  addEventListener('keydown', onKeyDown, true)
  return () => removeEventListener('keydown', onKeyDown, true)
}
