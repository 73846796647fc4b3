import type { ILink, Terminal } from '@xterm/xterm'
import { linkifierOf } from '../support/widget-inside.ts'

const isSame = (one: ILink, other: ILink): boolean =>
  one.text === other.text && JSON.stringify(one.range) === JSON.stringify(other.range)

/**
 * After a redraw the widget looks for the link under the pointer anew. One comes with each click that brings the terminal
 * the keyboard: the widget would take the link for another than the pressed one, and open nothing.
 */
export function keepPressedLink(term: Terminal): void {
  const linkifier = linkifierOf(term)
  if (!linkifier) return
  const settle = (): void => {
    const { _mouseDownLink: pressed, _currentLink: found } = linkifier
    if (pressed && found && isSame(pressed.link, found.link)) linkifier._mouseDownLink = found
  }
  // Before the widget's own listener, which is on an element inside.
  term.element?.addEventListener('mouseup', settle, true)
}
