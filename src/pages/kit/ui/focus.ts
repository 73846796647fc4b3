const FOCUSABLE = [
  'a[href]',
  'button:not([disabled])',
  'input:not([disabled])',
  'select:not([disabled])',
  'textarea:not([disabled])',
  '[tabindex]:not([tabindex="-1"])',
].join(',')

const reachable = (element: HTMLElement): boolean =>
  element.tabIndex >= 0 &&
  !element.matches(':disabled') &&
  !element.closest('[inert]') &&
  getComputedStyle(element).visibility !== 'hidden' &&
  (element.offsetParent !== null || element === document.activeElement)

export const focusables = (container: HTMLElement): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(reachable)

/** Keeps a press of Tab within the container; between its first and last element the browser moves the focus. */
export function cycleFocus(container: HTMLElement, event: KeyboardEvent): void {
  const elements = focusables(container)
  const from = document.activeElement ?? document.body
  const here = elements.indexOf(from as HTMLElement)
  const end = event.shiftKey ? 0 : elements.length - 1
  if (here >= 0 && here !== end) return
  event.preventDefault()
  const lies = (side: number) => (element: HTMLElement) => (from.compareDocumentPosition(element) & side) !== 0
  // On a heading that was focused for screen readers, Tab continues from its position.
  const next = event.shiftKey
    ? (elements.findLast(lies(Node.DOCUMENT_POSITION_PRECEDING)) ?? elements.at(-1))
    : (elements.find(lies(Node.DOCUMENT_POSITION_FOLLOWING)) ?? elements[0])
  next?.focus()
}
