import {
  comboFromEvent,
  comboFromMouse,
  hasCommandModifier,
  hotkeyCaptureActive,
  isAltGrText,
  isTypingKey,
} from '#pages/kit/hotkeys'
import { type Bindings, runHotkeyAction } from '#pages/model/actions'
import type { Page } from '#pages/model/parts'

const FIELDS = 'input, textarea, select'

/** A key that types belongs to the field with the focus; a terminal takes its input through one, too. */
const typingInField = (target: EventTarget | null, combo: string): boolean =>
  !hasCommandModifier(combo) &&
  isTypingKey(combo) &&
  target instanceof HTMLElement &&
  (target.matches(FIELDS) || target.isContentEditable)

function consume(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Runs the actions of the window's keys and mouse buttons; the returned function ends it. */
export function listenForHotkeys(page: Page, bindings: Bindings): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    if (hotkeyCaptureActive() || event.isComposing) return
    const combo = comboFromEvent(event)
    const action = bindings.get(combo)
    if (!action || isAltGrText(event) || typingInField(event.target, combo)) return
    consume(event)
    // Auto-repeat of a held key runs nothing.
    if (!event.repeat) runHotkeyAction(page, action.id)
  }

  function onMouseDown(event: MouseEvent): void {
    const action = bindings.get(comboFromMouse(event))
    if (!action || hotkeyCaptureActive()) return
    consume(event)
    runHotkeyAction(page, action.id)
  }

  /** Or a bound side button would go back in the page as well. */
  function onAuxClick(event: MouseEvent): void {
    if (bindings.has(comboFromMouse(event))) consume(event)
  }

  function onBrowserPress({ combo, type }: { combo: string; type: 'down' | 'up' }): void {
    const action = bindings.get(combo)
    if (action && type === 'down' && !hotkeyCaptureActive()) runHotkeyAction(page, action.id)
  }

  const ending = new AbortController()
  const options = { capture: true, signal: ending.signal }
  addEventListener('keydown', onKeyDown, options)
  addEventListener('mousedown', onMouseDown, options)
  addEventListener('auxclick', onAuxClick, options)
  const endBrowser = yelto.onBrowserAppHotkey?.(onBrowserPress)
  return () => {
    ending.abort()
    endBrowser?.()
  }
}
