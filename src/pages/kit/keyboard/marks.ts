import { keyboardPlace } from './waiting.ts'

/** On bars and lists: a press there does its work, and the active pane has the keyboard again. */
export const YIELDS_KEYBOARD = { 'data-yields-keyboard': true }

/** On a view that shares the window with panes: one that comes into view doesn't take the keyboard from it. */
export const KEEPS_KEYBOARD = { 'data-keeps-keyboard': true }

/** On the tabs of a panel that stays open, within such a bar: after a press its keys go on working, as Escape does. */
export const KEEPS_PRESS = { 'data-keeps-press': true }

/** On the place of a pane or chat where a letter goes as long as the user has written nowhere else in it. */
export const TAKES_LETTERS = { 'data-takes-letters': true }

/** On where the user gives an agent commands and sees its steps: what he does there ends no following of them. */
export const WAITS_FOR_AGENT = { 'data-waits-for-agent': true }

export const TEXT_FIELDS =
  'textarea, input:not([type="checkbox"], [type="radio"], [type="range"], [type="color"], [type="file"]), [contenteditable="true"]'

export const yieldingBar = (element: Element): Element | null => element.closest('[data-yields-keyboard]')

/** The keyboard is in a field outside the terminals, or in the settings beside them: it stays there. */
export function isInField(): boolean {
  const focused = keyboardPlace()
  if (!(focused instanceof HTMLElement) || focused === document.body || focused.closest('.xterm')) return false
  return (
    focused.isContentEditable ||
    focused.matches('input, textarea, select') ||
    focused.closest('[data-keeps-keyboard]') !== null
  )
}
