/** Once nothing lies over the page any more, the main process shows it again a moment later. */
const COMES_MS = 1000
const LOOK_MS = 15

/** What is typed for a page until it is in sight again. */
let early: { hole: Element; text: string } | undefined

/** The frame in which the window layer shows the web page, unless that is hidden. */
export function pageOver(hole: Element): HTMLIFrameElement | undefined {
  const { x, y, width, height } = hole.getBoundingClientRect()
  const over = document.elementFromPoint(x + width / 2, y + height / 2)
  return over instanceof HTMLIFrameElement ? over : undefined
}

/** At once where the page is shown. A `letter` that is being typed would not follow the focus into the frame. */
export function focusPage(paneId: string, pane: Element | null, letter = ''): void {
  // The page that it stands for is hidden a moment later.
  const failure = pane?.querySelector<HTMLElement>('.browser-plaque[tabindex]')
  if (failure) return void failure.focus({ preventScroll: true })
  const hole = pane?.querySelector('.browser-hole')
  const page = hole && pageOver(hole)
  const awaited = early?.hole === hole ? early : undefined
  const text = (awaited?.text ?? '') + letter
  if (page) {
    early = undefined
    page.focus()
    const typed = text && new InputEvent('beforeinput', { data: text, bubbles: true, cancelable: true })
    if (typed) page.contentDocument?.activeElement?.dispatchEvent(typed)
    return
  }

  const before = document.activeElement
  // What a menu opened as it closed, such as the address field, keeps the keyboard.
  const isFree = () => [before, document.body].includes(document.activeElement)
  function look(end: number): void {
    if (!hole || early?.hole !== hole) return
    if (isFree() && pageOver(hole)) focusPage(paneId, pane)
    else if (isFree() && performance.now() < end) setTimeout(look, LOOK_MS, end)
    else early = undefined
  }
  if (hole && text) {
    early = { hole, text }
    if (!awaited) look(performance.now() + COMES_MS)
    return
  }
  // By way of the main process it comes late.
  setTimeout(() => {
    if (isFree()) yelto.browserFocusPage(paneId)
  })
}
