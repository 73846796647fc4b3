/** The frame in which the window layer shows the web page, unless that is hidden. */
export function pageOver(hole: Element): HTMLIFrameElement | undefined {
  const { x, y, width, height } = hole.getBoundingClientRect()
  const over = document.elementFromPoint(x + width / 2, y + height / 2)
  return over instanceof HTMLIFrameElement ? over : undefined
}

/** At once where the page is shown, so that the key that is being pressed reaches it. */
export function focusPage(paneId: string, pane: Element | null): void {
  const hole = pane?.querySelector('.browser-hole')
  const page = hole && pageOver(hole)
  if (page) page.focus()
  else yelto.browserFocusPage(paneId)
}
