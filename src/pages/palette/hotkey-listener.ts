import {
  comboFromEvent,
  comboFromMouse,
  hasCommandModifier,
  hotkeyCaptureActive,
  isAltGrText,
  isMouseCombo,
  isTypingKey,
  keyFromEvent,
  mouseButtonName,
  splitCombo,
} from '#pages/kit/hotkeys'
import type { AppSettings } from '#shared/settings'
import type { Bindings } from './hotkey-map.ts'
import { neighbours } from './neighbours.ts'
import { runHotkeyAction } from './runners.ts'

/** Whether push-to-talk is held; outlives a change of the bindings. */
export interface Hold {
  active: boolean
}

interface BrowserPress {
  combo: string
  type: 'down' | 'up'
}

const FIELDS = 'input, textarea, select'

/** A key that types belongs to the field with the focus; a terminal takes its input through one, too. */
export const typingInField = (target: EventTarget | null, combo: string): boolean =>
  !hasCommandModifier(combo) &&
  isTypingKey(combo) &&
  target instanceof HTMLElement &&
  (target.matches(FIELDS) || target.isContentEditable)

const MODIFIER_KEYS: Readonly<Record<string, 'Ctrl' | 'Alt' | 'Shift' | 'Meta'>> = {
  Control: 'Ctrl',
  Alt: 'Alt',
  AltGraph: 'Alt',
  Shift: 'Shift',
  Meta: 'Meta',
  OS: 'Meta',
}

/** Letting go of any part of a held combination ends the hold. */
export function releasesCombo(event: KeyboardEvent, combo: string): boolean {
  const { mods, key } = splitCombo(combo)
  const modifier = MODIFIER_KEYS[event.key]
  return modifier ? mods.includes(modifier) : keyFromEvent(event) === key
}

function consume(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Runs the actions of the window's keys and mouse buttons; the returned function ends it. */
export function listenForHotkeys(
  { map, ptt }: Bindings,
  pttMode: AppSettings['pushToTalkMode'],
  hold: Hold,
): () => void {
  function pressPtt(): void {
    if (pttMode === 'toggle') neighbours.pushToTalk?.toggle()
    else {
      hold.active = true
      neighbours.pushToTalk?.press()
    }
  }

  function releasePtt(): void {
    if (!hold.active) return
    hold.active = false
    neighbours.pushToTalk?.release()
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (hotkeyCaptureActive() || event.isComposing) return
    const combo = comboFromEvent(event)
    if (!combo || isAltGrText(event)) return
    if (combo === 'Escape' && neighbours.pushToTalk?.busy()) {
      consume(event)
      neighbours.pushToTalk.cancel()
      return
    }
    const action = map.get(combo)
    const isPtt = ptt !== '' && combo === ptt
    if (!(isPtt || action) || typingInField(event.target, combo)) return
    consume(event)
    // A key that stays down does its work once.
    if (event.repeat) return
    if (isPtt) pressPtt()
    else if (action) runHotkeyAction(action.id)
  }

  function onKeyUp(event: KeyboardEvent): void {
    if (hold.active && ptt && releasesCombo(event, ptt)) releasePtt()
  }

  function onMouseDown(event: MouseEvent): void {
    if (hotkeyCaptureActive()) return
    const combo = comboFromMouse(event)
    const action = map.get(combo)
    if (!combo || !(combo === ptt || action)) return
    consume(event)
    if (combo === ptt) pressPtt()
    else if (action) runHotkeyAction(action.id)
  }

  function onMouseUp(event: MouseEvent): void {
    if (!hold.active || !isMouseCombo(ptt) || mouseButtonName(event.button) !== splitCombo(ptt).key) return
    consume(event)
    releasePtt()
  }

  /** Or a bound side button would go back in the page as well. */
  function onAuxClick(event: MouseEvent): void {
    const combo = comboFromMouse(event)
    if (combo && (combo === ptt || map.has(combo))) consume(event)
  }

  function onBrowserPress({ combo, type }: BrowserPress): void {
    if (hotkeyCaptureActive()) return
    const action = map.get(combo)
    if (ptt && combo === ptt) (type === 'down' ? pressPtt : releasePtt)()
    else if (type === 'down' && action) runHotkeyAction(action.id)
  }

  const ending = new AbortController()
  const options = { capture: true, signal: ending.signal }
  addEventListener('keydown', onKeyDown, options)
  addEventListener('keyup', onKeyUp, options)
  addEventListener('mousedown', onMouseDown, options)
  addEventListener('mouseup', onMouseUp, options)
  addEventListener('auxclick', onAuxClick, options)
  addEventListener('blur', releasePtt, { signal: ending.signal })
  const endBrowser = globalThis.yelto?.onBrowserAppHotkey?.((press) => onBrowserPress(press as BrowserPress))
  return () => {
    ending.abort()
    endBrowser?.()
  }
}
