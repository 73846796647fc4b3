/** The Enter or Escape that went down last, and what had the keyboard then. */
let pressed: { key: string; on: EventTarget | null } | undefined

/** A click for each repeat: the second one would answer what the first has asked on the same button. */
const isClicked = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches('button, a, summary')

/**
 * A held key is for what it was pressed on, and clicks that once. What comes after that hears none of its repeats: the
 * question of a dialog, or of the agent whose pane an Enter led to, would take them for the answer, and an agent at work
 * is stopped by the Escape that has closed a dialog.
 */
function onKeyDown(event: KeyboardEvent): void {
  const { key, target, repeat } = event
  if (key !== 'Enter' && key !== 'Escape') return
  if (!repeat) pressed = { key, on: target }
  else if (pressed?.key !== key || pressed.on !== target || (key === 'Enter' && isClicked(target))) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** The next repeats may be those of a key that led here from another window, to where this one was pressed. */
function letGo(): void {
  pressed = undefined
}

/** Without a signal for as long as the page lives. */
export function watchHeldKeys(signal = new AbortController().signal): void {
  const options = { capture: true, signal }
  addEventListener('keydown', onKeyDown, options)
  addEventListener('keyup', ({ key }) => key === pressed?.key && letGo(), options)
  addEventListener('blur', letGo, { signal })
}
