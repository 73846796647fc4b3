import type { FocusEvent, PointerEvent } from 'react'
import './ui.css'

/** Long enough that a pointer on its way elsewhere shows nothing. */
const DELAY_MS = 450
const GAP = 6

let bubble: HTMLElement | undefined
let owner: Element | undefined
let timer: ReturnType<typeof setTimeout> | undefined
/** Ends the listeners that hide the bubble. */
let shown: AbortController | undefined

function hide(): void {
  clearTimeout(timer)
  shown?.abort()
  bubble?.remove()
  bubble = undefined
  owner = undefined
}

/** An element that left the page under the pointer tells nobody. */
function hideWhenLeft(event: Event): void {
  if (!owner?.isConnected || !owner.contains(event.target as Node)) hide()
}

const within = (start: number, size: number, end: number): number => Math.min(Math.max(GAP, start), end - size - GAP)

/** What stands in rows, one below the other: a tooltip would hide the next ones. */
const ROWS = '[role="menu"], [data-tips="beside"]'

/** Below its element or above it; beside rows. */
function placeTip(box: DOMRect, { offsetWidth: width, offsetHeight: height }: HTMLElement, rows?: DOMRect) {
  if (rows) {
    const fitsLeft = rows.left - GAP - width >= GAP
    const left = fitsLeft ? rows.left - GAP - width : rows.right + GAP
    return { left: within(left, width, innerWidth), top: within(box.top, height, innerHeight) }
  }
  const below = box.bottom + GAP + height <= innerHeight
  return {
    left: within((box.left + box.right - width) / 2, width, innerWidth),
    top: below ? box.bottom + GAP : box.top - GAP - height,
  }
}

type Hiding = Partial<Record<keyof WindowEventMap, (event: Event) => void>>

function show(element: Element, role: 'tooltip' | 'alert', hiding: Hiding, ...content: (string | Node)[]): void {
  hide()
  if (!element.isConnected) return
  owner = element
  bubble = document.createElement('div')
  bubble.className = 'ui-tip'
  bubble.setAttribute('role', role)
  bubble.append(...content)
  document.body.append(bubble)
  const box = element.getBoundingClientRect()
  const { left, top } = placeTip(box, bubble, element.closest(ROWS)?.getBoundingClientRect())
  bubble.style.left = `${Math.round(left)}px`
  bubble.style.top = `${Math.round(top)}px`
  shown = new AbortController()
  for (const [type, listener] of Object.entries(hiding)) {
    addEventListener(type, listener, { capture: true, signal: shown.signal })
  }
}

export function showTip(element: Element, text: string, hotkey?: string): void {
  // It would lie over what the button has just opened.
  if (element.matches('[aria-haspopup][aria-expanded="true"]')) return
  const keys = document.createElement('kbd')
  keys.append(hotkey ?? '')
  const hiding = { pointermove: hideWhenLeft, focusin: hideWhenLeft, keydown: hide, wheel: hide }
  show(element, 'tooltip', hiding, text, ...(hotkey ? [keys] : []))
}

/** Says beside a field what is wrong with it, until the user changes or leaves it. */
export const showFault = (field: Element, text: string): void =>
  show(field, 'alert', { input: hide, focusout: hide, wheel: hide }, text)

export interface Tip {
  onPointerEnter(event: PointerEvent): void
  onPointerLeave(): void
  onPointerDown(): void
  onFocus(event: FocusEvent): void
  onBlur(): void
}

/** Properties that give any element a tooltip: `<span {...tip(name)}>`. */
export const tip = (text: string, hotkey?: string): Tip => ({
  onPointerEnter({ currentTarget }) {
    clearTimeout(timer)
    timer = setTimeout(showTip, DELAY_MS, currentTarget, text, hotkey)
  },
  onPointerLeave: hide,
  onPointerDown: hide,
  onFocus({ currentTarget }) {
    clearTimeout(timer)
    // A menu that is just opening takes the focus before it has its place.
    if (currentTarget.matches(':focus-visible')) timer = setTimeout(showTip, 0, currentTarget, text, hotkey)
  },
  onBlur: hide,
})
