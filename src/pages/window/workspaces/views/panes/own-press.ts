import type { MouseEvent, PointerEvent } from 'react'

/** Presses on these do what they say: they neither move a window nor drag a pane. */
const OWN_PRESS = 'button, input, textarea'

export const isOwnPress = ({ target }: { target: EventTarget }, own = OWN_PRESS): boolean =>
  target instanceof Element && target.closest(own) !== null

/** For a pane's frame. A press on its cross doesn't lead into it: who closes another pane goes on in his own. */
export const unlessCloses =
  (focus: () => void) =>
  (event: PointerEvent | MouseEvent): void => {
    if (!isOwnPress(event, '.pane-close')) focus()
  }

/**
 * Properties of an element that is dragged as a whole. Each press decides: the start of a drag no longer tells where
 * it began, and within a draggable element the pointer selects no text of a field.
 */
export const dragUnlessOwnPress = (own?: string) => ({
  draggable: true,
  onPointerDownCapture(event: PointerEvent<HTMLElement>) {
    event.currentTarget.draggable = !isOwnPress(event, own)
  },
})
