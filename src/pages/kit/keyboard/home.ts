import { yieldsKeyboard } from './marks.ts'

/** Where the keyboard belongs unless the user has led it elsewhere: the pane that he works in, while it is in view. */
interface Home {
  focus(): void
  /** Controls in here keep the keyboard after a press. */
  body?: Element | null
}

let home: Home | undefined

/** For the active pane. The returned function ends it. */
export function takeHome(own: Home): () => void {
  home = own
  return () => {
    if (home === own) home = undefined
  }
}

export const focusActivePane = (): void => home?.focus()

/** Buttons that the mouse has pressed since keys last led the focus on: the keyboard is there only by the way. */
let pressed = new WeakSet<Element>()

const yieldsHome = (element: Element): boolean =>
  home !== undefined && yieldsKeyboard(element) && !home.body?.contains(element)

/** For what closes: `before` had the keyboard when it opened. */
export function giveBack(before: Element | null): void {
  const isLost = !before?.isConnected || before === document.body
  if (home && (isLost || (pressed.has(before) && yieldsHome(before)))) home.focus()
  else if (!isLost && before instanceof HTMLElement) before.focus({ preventScroll: true })
}

function onPress({ target }: Event): void {
  const button = target instanceof Element && target.closest('button')
  if (button) pressed.add(button)
}

function afterPress({ type, detail, target }: MouseEvent): void {
  // A click without a pointer comes from a key: that user goes on from the button.
  if (type === 'click' && detail === 0) return
  const focused = document.activeElement
  const left = focused === document.body ? target : focused?.matches('button:not(:focus-visible)') && focused
  if (left instanceof Element && yieldsHome(left)) focusActivePane()
}

/** Keys may have led to a button, but a letter is meant for the pane; the focus moves before the letter is typed. */
function onKey({ key, ctrlKey, altKey, metaKey, defaultPrevented }: KeyboardEvent): void {
  if (key === 'Tab' || key === 'F6') pressed = new WeakSet()
  if (defaultPrevented || ctrlKey || altKey || metaKey || [...key].length !== 1) return
  const focused = document.activeElement
  const isNowhere = focused === null || focused === document.body
  if (isNowhere || (key !== ' ' && focused.matches('button') && yieldsHome(focused))) focusActivePane()
}

/** Brings the keyboard home after presses on the bars around the panes. */
export function watchPresses(signal: AbortSignal): void {
  addEventListener('pointerdown', onPress, { capture: true, signal })
  addEventListener('keydown', onKey, { signal })
  for (const type of ['click', 'dragend'] as const) {
    // Last of all listeners, so that what the press opens has taken the keyboard, and at once: keys may follow.
    addEventListener(type, afterPress, { signal })
    // Some views keep their clicks to themselves.
    addEventListener(type, (event) => setTimeout(afterPress, 0, event), { capture: true, signal })
  }
}
