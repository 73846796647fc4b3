import type { ILink, Terminal } from '@xterm/xterm'
import { CLICK_SLOP_PX } from '../pane/constants.ts'
import { linkifierOf } from '../support/widget-inside.ts'

const isSame = (one: ILink, other: ILink): boolean =>
  one.text === other.text && JSON.stringify(one.range) === JSON.stringify(other.range)

/**
 * The widget opens a link on which any button was pressed and let go, unless it has looked for the link anew in between, as
 * it does after each redraw. One comes with a click that brings the terminal the keyboard, which has to open the link; but a
 * drag over a link selects it, which some agents do themselves, and the right button copies or pastes.
 */
export function openLinksByClick(term: Terminal): void {
  const linkifier = linkifierOf(term)
  if (!linkifier) return
  let from = { clientX: 0, clientY: 0 }
  const press = (event: MouseEvent): void => {
    from = event
  }
  const settle = ({ button, detail, clientX, clientY }: MouseEvent): void => {
    const { _mouseDownLink: pressed, _currentLink: found } = linkifier
    const isDrag = Math.hypot(clientX - from.clientX, clientY - from.clientY) > CLICK_SLOP_PX
    if (button === 2 || detail > 1 || isDrag) linkifier._mouseDownLink = undefined
    else if (button === 0 && pressed && found && isSame(pressed.link, found.link)) linkifier._mouseDownLink = found
  }
  // Before the widget's own listeners, which are on an element inside.
  term.element?.addEventListener('mousedown', press, true)
  term.element?.addEventListener('mouseup', settle, true)
}
