/** The frame in which the window layer shows the web page, unless that is hidden. */
export function pageOver(hole: Element): HTMLIFrameElement | undefined {
  const { x, y, width, height } = hole.getBoundingClientRect()
  const over = document.elementFromPoint(x + width / 2, y + height / 2)
  return over instanceof HTMLIFrameElement ? over : undefined
}

/** At once where the page is shown. A `letter` that is being typed would not follow the focus into the frame. */
export function focusPage(paneId: string, pane: Element | null, letter?: string): void {
  const hole = pane?.querySelector('.browser-hole')
  const page = hole && pageOver(hole)
  if (page) {
    page.focus()
    const typed = letter && new InputEvent('beforeinput', { data: letter, bubbles: true, cancelable: true })
    if (typed) page.contentDocument?.activeElement?.dispatchEvent(typed)
    return
  }
  // By way of the main process it comes late: what a menu opened as it closed, such as the address field, keeps the keyboard.
  const before = document.activeElement
  setTimeout(() => {
    if ([before, document.body].includes(document.activeElement)) yelto.browserFocusPage(paneId)
  })
}
