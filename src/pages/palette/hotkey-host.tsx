import { useEffect, useMemo, useRef } from 'react'
import { watchKeyboardLayout } from '#pages/kit/hotkeys'
import { isPopoutWindow } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { selectFocusedTerminalInput } from '#pages/terminal'
import { type Hold, listenForHotkeys } from './hotkey-listener.ts'
import { bindingsOf, browserForwardCombos } from './hotkey-map.ts'
import { neighbours } from './neighbours.ts'
import { runHotkeyAction } from './runners.ts'

/** "Select all" of the application menu: the focused field or terminal line, never the whole page. */
export function runMenuSelectAll(): void {
  if (selectFocusedTerminalInput()) return
  const focused = document.activeElement
  if (focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement) focused.select()
  else if (focused instanceof HTMLElement && focused.isContentEditable) getSelection()?.selectAllChildren(focused)
}

/** Turns the keys and buttons of the window into actions. */
export function HotkeyHost() {
  const hotkeys = useSettingsStore(({ settings }) => settings.hotkeys)
  const hotkeysEnabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled)
  const pttMode = useSettingsStore(({ settings }) => settings.pushToTalkMode)
  const hold = useRef<Hold>({ active: false })
  const bindings = useMemo(() => bindingsOf({ hotkeys, hotkeysEnabled }, isPopoutWindow()), [hotkeys, hotkeysEnabled])

  useEffect(() => {
    watchKeyboardLayout()
    return listenForHotkeys(bindings, pttMode, hold.current)
  }, [bindings, pttMode])

  useEffect(() => {
    globalThis.yelto?.setAppHotkeys?.(browserForwardCombos(bindings), bindings.ptt)
  }, [bindings])

  useEffect(() => {
    const endMenu = globalThis.yelto?.onMenuAction?.((action) => {
      if (action === 'settings') runHotkeyAction('settings')
      else if (action === 'select-all') runMenuSelectAll()
    })
    return () => {
      endMenu?.()
      neighbours.pushToTalk?.dispose()
    }
  }, [])

  const Overlay = neighbours.pushToTalk?.Overlay
  return Overlay ? <Overlay /> : null
}
