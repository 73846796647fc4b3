import {
  type Bindings,
  comboFromEvent,
  comboFromMouse,
  consume,
  endsCombo,
  hasCommandModifier,
  hotkeyCaptureActive,
  isAltGrText,
  isTypingKey,
} from '#pages/kit/hotkeys'
import { endWaiting, endWriting, runCommand } from '#pages/kit/keyboard'
import { runHotkeyAction } from '#pages/model/actions'
import type { Page } from '#pages/model/parts'
import { pttBusy, pttCancel, pttPress, pttRelease, pttToggle } from '#pages/voice'
import type { AppSettings } from '#shared/programs/settings'

const FIELDS = 'input, textarea, select'

/** The key of push-to-talk; without a combination it has none. */
export interface TalkKey {
  combo: string
  mode: AppSettings['pushToTalkMode']
}

/** A key that types belongs to the field with the focus; a terminal takes its input through one, too. */
const typingInField = (target: EventTarget | null, combo: string): boolean =>
  !hasCommandModifier(combo) &&
  isTypingKey(combo) &&
  target instanceof HTMLElement &&
  (target.matches(FIELDS) || target.isContentEditable)

/** Buttons that are down and ran something; kept here, since the keys may be bound anew before they are let go. */
const taken = new Set<number>()

/** Runs the actions of the window's keys and mouse buttons; the returned function ends it. */
export function listenForHotkeys(page: Page, bindings: Bindings, talk: TalkKey): () => void {
  const isTalk = (combo: string) => combo !== '' && combo === talk.combo
  const isBound = (combo: string) => isTalk(combo) || bindings.has(combo)

  /** The key that last did something here, while it is down. */
  let heldCode: string | undefined

  function run(combo: string): void {
    // Other listeners never hear of the key.
    endWriting()
    endWaiting()
    const action = bindings.get(combo)
    if (!isTalk(combo)) {
      if (action) runCommand(() => runHotkeyAction(page, action.id))
    } else if (talk.mode === 'toggle') pttToggle()
    else pttPress()
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (hotkeyCaptureActive() || event.isComposing) return
    // Its modifiers may have been let go first: what the key repeats then is no text.
    if (event.repeat && event.code === heldCode) {
      consume(event)
      return
    }
    // Let go in another window or in a web page, it was not heard of.
    heldCode = undefined
    const combo = comboFromEvent(event)
    if (combo === 'Escape' && pttBusy()) {
      consume(event)
      heldCode = event.code
      pttCancel()
      return
    }
    if (!isBound(combo) || isAltGrText(event) || typingInField(event.target, combo)) return
    consume(event)
    // Auto-repeat of a held key runs nothing.
    if (event.repeat) return
    heldCode = event.code
    run(combo)
  }

  function onKeyUp(event: KeyboardEvent): void {
    if (event.code === heldCode) heldCode = undefined
    endsTalk(event)
  }

  function onMouseDown(event: MouseEvent): void {
    const combo = comboFromMouse(event)
    if (!isBound(combo) || hotkeyCaptureActive()) return
    consume(event)
    taken.add(event.button)
    run(combo)
  }

  /** Letting go of any part of the combination ends the dictation. */
  const endsTalk = (event: KeyboardEvent | MouseEvent) =>
    talk.mode === 'hold' && endsCombo(event, talk.combo) && pttRelease()

  function onMouseUp(event: MouseEvent): void {
    endsTalk(event)
    // The middle button pastes when it is let go: into a terminal, that may run a command.
    if (taken.delete(event.button)) consume(event)
  }

  /** Or a bound side button would go back in the page as well. */
  function onAuxClick(event: MouseEvent): void {
    if (isBound(comboFromMouse(event))) consume(event)
  }

  /** Another window would get the release of the key; of one in a web page of this window, the main process tells. */
  const onLeave = () => talk.mode === 'hold' && !document.hasFocus() && pttRelease()

  function onBrowserPress({ combo, type }: { combo: string; type: 'down' | 'up' }): void {
    if (hotkeyCaptureActive()) return
    if (type === 'down') run(combo)
    else if (isTalk(combo) && talk.mode === 'hold') pttRelease()
  }

  const ending = new AbortController()
  const options = { capture: true, signal: ending.signal }
  addEventListener('keydown', onKeyDown, options)
  addEventListener('keyup', onKeyUp, options)
  addEventListener('mousedown', onMouseDown, options)
  addEventListener('mouseup', onMouseUp, options)
  addEventListener('auxclick', onAuxClick, options)
  // Captured, the event also tells of every field that is left.
  addEventListener('blur', ({ target }) => target === window && onLeave(), options)
  const endBrowser = yelto.onBrowserAppHotkey(onBrowserPress)
  return () => {
    ending.abort()
    endBrowser?.()
  }
}
