import { useEffect, useLayoutEffect, useMemo } from 'react'
import { hotkeyFor, resolveHotkeyMap, watchKeyboardLayout } from '#pages/kit/hotkeys'
import { browserForwardCombos, runHotkeyAction } from '#pages/model/actions'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { selectFocusedTerminalInput } from '#pages/programs/terminal'
import { PttOverlay, pttCancel } from '#pages/voice'
import { listenForHotkeys } from './hotkey-listener.ts'

/** "Select all" of the application menu: the focused field or terminal line, never the whole page. */
function runMenuSelectAll(): void {
  if (selectFocusedTerminalInput()) return
  const focused = document.activeElement
  if (focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement) focused.select()
  else if (focused instanceof HTMLElement && focused.isContentEditable) getSelection()?.selectAllChildren(focused)
}

/** Turns the keys and buttons of the window into actions. */
export function HotkeyHost() {
  const hotkeys = useSettingsStore(({ settings }) => settings.hotkeys)
  const hotkeysEnabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled)
  const talkMode = useSettingsStore(({ settings }) => settings.pushToTalkMode)
  const page = usePage()
  const bindings = useMemo(() => resolveHotkeyMap({ hotkeys, hotkeysEnabled }), [hotkeys, hotkeysEnabled])
  const talkCombo = hotkeysEnabled ? hotkeyFor({ hotkeys }, 'voice-ptt') : ''

  // Before the window is seen: keys may follow at once.
  useLayoutEffect(() => {
    watchKeyboardLayout()
    return listenForHotkeys(page, bindings, { combo: talkCombo, mode: talkMode })
  }, [page, bindings, talkCombo, talkMode])

  useEffect(() => {
    yelto.setAppHotkeys(browserForwardCombos(bindings, talkCombo), talkCombo)
  }, [bindings, talkCombo])

  useEffect(() => pttCancel, [])

  useEffect(
    () =>
      yelto.onMenuAction((action) => {
        if (action === 'settings') runHotkeyAction(page, 'settings')
        else if (action === 'select-all') runMenuSelectAll()
      }),
    [page],
  )

  return <PttOverlay />
}
