import { comboFromEvent, consume, hotkeyFor, isAltGrText, resolveHotkeyMap } from '#pages/kit/hotkeys'
import { homePane, isInField, isModifier } from '#pages/kit/keyboard'
import { isMacPlatform } from '#pages/kit/system'
import { lazyView } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { asksUser } from '#pages/model/statuses'
import { letterOf } from '#shared/window/keys'

/** Whoever writes rests less between two letters; whoever reads the question first takes longer. */
const WRITING_MS = 700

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

/** The agent behind the screen that a letter would reach asks something: a single key may be the answer. */
function isAsked(): boolean {
  if (isInField()) return false
  // From a button or from nowhere, letters go to the active pane.
  const focused = document.activeElement?.closest<HTMLElement>('[data-pane-id]')?.dataset.paneId
  const pane = focused ?? homePane()
  return pane !== undefined && asksUser(pane)
}

/** A part of a text, also where an input method makes one of several keys, or a text that is pasted. */
function isText(event: KeyboardEvent): boolean {
  const { key, target, ctrlKey, altKey, metaKey } = event
  if (isAltGrText(event)) return true
  if (ctrlKey || metaKey) return letterOf(event) === 'v' && !altKey
  if (altKey && !isMacPlatform()) return false
  if (key === ' ' && target instanceof Element && target.matches('button')) return false
  return [...key].length === 1 || key === 'Dead' || key === 'Process'
}

/** What the application itself does at the key, if anything. */
function hotkeyOf(event: KeyboardEvent): string | undefined {
  const { settings } = useSettingsStore.getState()
  const combo = comboFromEvent(event)
  const talks = settings.hotkeysEnabled && combo === hotkeyFor(settings, 'voice-ptt')
  return resolveHotkeyMap(settings).get(combo)?.id ?? (talks ? 'voice-ptt' : undefined)
}

/**
 * Any key closes the screen. What lies behind it can't be seen, so only a text that the user writes on reaches it, and no
 * key that would send a line, press a button, answer a question or stop a program. Bound once when the page starts, so
 * that it always comes before the hotkeys, which are bound anew with each change of theirs. The returned function ends it.
 */
export function closeReturnByKeys(): () => void {
  /** The last key that nobody else got, while it is down. */
  let takenCode: string | undefined
  /** Of the key that closed the screen, and of those that were pressed right after it. */
  let pressedAt = Number.NEGATIVE_INFINITY

  function onKeyDown(event: KeyboardEvent): void {
    if (event.repeat && event.code === takenCode) {
      consume(event)
      return
    }
    takenCode = undefined
    if (event.isComposing || event.repeat || isModifier(event)) return
    const { returnInfo, closeReturn } = useChromeStore.getState()
    // A question that the screen had covered is still to be read, and some are answered by a single letter.
    const isUnread = !returnInfo && performance.now() - pressedAt < WRITING_MS && isAsked()
    if (!returnInfo && !isUnread) return
    const hotkey = hotkeyOf(event)
    // The screen's own hotkey is about to close it, and would open a closed one.
    if (hotkey === 'return-screen') return
    closeReturn()
    // "Close" was meant for the screen, not for a pane behind it.
    if (hotkey && hotkey !== 'pane-close') return
    pressedAt = performance.now()
    if (!hotkey && !isAsked() && isText(event)) return
    takenCode = event.code
    consume(event)
  }
  addEventListener('keydown', onKeyDown, true)
  return () => removeEventListener('keydown', onKeyDown, true)
}
