/**
 * A disabled control to which the keyboard belongs, as the fields of a form are while it is sent. The browser takes the focus
 * from it, and the rest of a password must not go on in a terminal.
 */
let waiting: HTMLElement | undefined
let observer: MutationObserver | undefined

/** Something else may have the keyboard by now, other than the dialog around it. */
const isAwaited = (control: HTMLElement): boolean =>
  document.activeElement?.contains(control) === true && !control.closest('[hidden], [inert]')

/** What has the keyboard, or gets it back once it is enabled. */
export const keyboardPlace = (): Element | null =>
  waiting?.matches(':disabled') && isAwaited(waiting) ? waiting : document.activeElement

export function endWaiting(): void {
  waiting = undefined
  observer?.disconnect()
}

function onEnabled(): void {
  const control = waiting
  if (!control || control.matches(':disabled')) return
  endWaiting()
  // What the user has selected meanwhile can be copied only while no field gets the keyboard. In the field itself it stays.
  if (isAwaited(control) && getSelection()?.isCollapsed !== false) control.focus({ preventScroll: true })
}

const VIEWS = '[aria-modal], [data-keeps-keyboard], [data-key-region], [data-yields-keyboard]'

/** A press beside the view of a control leads away from it, as it does when the control is enabled. */
export function noteWaitingLeft(pressed: Element): void {
  if (waiting && !waiting.closest(VIEWS)?.contains(pressed)) endWaiting()
}

function waitFor(control: HTMLElement): void {
  waiting = control
  observer ??= new MutationObserver(onEnabled)
  observer.observe(document, { subtree: true, attributeFilter: ['disabled'] })
}

/** At once, or as soon as it is enabled. */
export function giveKeyboardTo(control: HTMLElement): void {
  if (control.matches(':disabled')) waitFor(control)
  else control.focus({ preventScroll: true })
}

export function watchDisabled(signal: AbortSignal): void {
  const options = { capture: true, signal }
  addEventListener(
    'focusout',
    ({ target }) => target instanceof HTMLElement && target.matches(':disabled') && waitFor(target),
    options,
  )
  addEventListener('focusin', () => waiting && !isAwaited(waiting) && endWaiting(), options)
  signal.addEventListener('abort', endWaiting)
}
