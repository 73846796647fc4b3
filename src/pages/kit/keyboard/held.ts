/** What had the keyboard when the Enter went down that is held now. */
let pressedOn: EventTarget | null = null

/**
 * An Enter that is held is for what it was pressed on. What it opens gets none of its repeats: the question of a dialog, or of
 * the agent whose pane it led to, would take them for the answer.
 */
function onKeyDown(event: KeyboardEvent): void {
  if (event.key !== 'Enter') return
  if (!event.repeat) pressedOn = event.target
  else if (event.target !== pressedOn) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}

/** Without a signal for as long as the page lives. */
export function watchHeldEnter(signal = new AbortController().signal): void {
  addEventListener('keydown', onKeyDown, { capture: true, signal })
}
