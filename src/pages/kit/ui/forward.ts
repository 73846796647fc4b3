/** On controls that a press through a backdrop still reaches. */
const TARGET = '[data-forward-click]'

/** The control to click when a backdrop is pressed at this point of the window. */
function forwardTargetAt(x: number, y: number): HTMLElement | undefined {
  const below = document
    .elementsFromPoint(x, y)
    .find((element) => element instanceof HTMLElement && !element.closest('[data-menu-backdrop]'))
  return below?.closest<HTMLElement>(TARGET) ?? undefined
}

/** Closes a menu from its backdrop and, over a control that asks for it, presses that in the same go. */
export function dismissAndForward(event: { clientX: number; clientY: number }, close: () => void): void {
  const target = forwardTargetAt(event.clientX, event.clientY)
  close()
  if (target) setTimeout(() => target.click())
}
