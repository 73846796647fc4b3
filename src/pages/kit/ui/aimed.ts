import { type MouseEvent, useLayoutEffect, useRef } from 'react'

/** Who clicks has decided to before that. Closing and sliding panes are at rest by then, and what is new has been seen. */
const SEEN_MS = 700
/** Within this distance the hand is not on its way, it only trembles. */
const REST_PX = 10
/** What shows itself to a pointer that has just arrived, as the cross of a row, has not moved there. */
const ARRIVAL_MS = 200
/** So long after its last turn the wheel still moves the page. */
const SCROLL_MS = 300
/** Two presses of a double click are no further apart. */
const DOUBLE_MS = 500

interface Place {
  x: number
  y: number
  at: number
}

/** Where the pointer was at its last event. */
let last: Place | undefined
/** Where it has come to rest, or was a moment ago on its way. */
let stop: Place | undefined
let pressedAt = Number.NEGATIVE_INFINITY
let scrolledAt = Number.NEGATIVE_INFINITY
/** What lay under the pointer when it pressed there, also behind a menu or a dialog. */
let beneath: readonly Element[] = []
/** What the last press was meant for. */
let pressed: Element | null = null
/** That press was the second one of a double click whose first has taken its button away. */
let isLost = false
/** The button or option under the pointer, and when it came there by itself. */
let under: { button: Element | null; cameAt?: number } = { button: null }
/** The click that did something, of those that follow each other quickly. */
let heardAt: number | undefined
/** What the first of such clicks was for. */
let meant: { name: string; at: number } | undefined

function follow({ clientX: x, clientY: y, timeStamp: at }: PointerEvent): void {
  last = { x, y, at }
  if (stop && Math.hypot(x - stop.x, y - stop.y) <= REST_PX) return
  stop = last
  beneath = []
}

const buttonOf = ({ target }: Event): Element | null =>
  target instanceof Element ? target.closest('button, [role="option"]') : null

function press(event: PointerEvent): void {
  const { clientX, clientY, timeStamp } = event
  const button = buttonOf(event)
  const repeats = stop !== undefined && pressedAt >= stop.at && timeStamp - pressedAt < DOUBLE_MS
  isLost = repeats && !button && pressed?.isConnected === false
  if (isLost) event.stopPropagation()
  else pressed = button
  pressedAt = timeStamp
  beneath = document.elementsFromPoint(clientX, clientY)
}

/** The keyboard would go to the pane that lies there now, and not to the one to which the first press has led. */
function keepFocus(event: Event): void {
  if (!isLost) return
  event.preventDefault()
  event.stopPropagation()
}

/** Comes before the event that tells the pointer's new place, and alone when the page has moved instead. */
function meet(event: PointerEvent): void {
  const button = buttonOf(event)
  if (button !== under.button) under = { button, cameAt: button && comes(button, event) ? event.timeStamp : undefined }
  follow(event)
}

function comes(button: Element, { timeStamp }: PointerEvent): boolean {
  // What a press has only uncovered was there before, and the user saw it; what he scrolls there he looks at.
  if (!last || !stop || beneath.includes(button) || timeStamp - scrolledAt < SCROLL_MS) return false
  const { left, right, top, bottom } = button.getBoundingClientRect()
  const isThere = last.x >= left && last.x < right && last.y >= top && last.y < bottom
  return isThere && (pressedAt >= stop.at || timeStamp - stop.at > ARRIVAL_MS)
}

/** Numbers only count: "Ещё 12". */
const nameOf = (button: Element): string =>
  (button.getAttribute('aria-label') ?? button.textContent ?? '').replace(/\d+/g, '')

/** A button may become another one with its click, as "Reload" becomes "Stop": a double click would undo itself. */
function hear(event: PointerEvent): void {
  const { detail, timeStamp } = event
  const button = buttonOf(event)
  if (detail === 1) {
    heardAt = undefined
    meant = button ? { name: nameOf(button), at: timeStamp } : undefined
  } else if (detail > 1 && button && meant && timeStamp - meant.at < DOUBLE_MS && nameOf(button) !== meant.name) {
    event.stopPropagation()
    event.preventDefault()
  }
}

/** Notices which buttons come under the resting pointer, or go from there; the returned function ends it. */
export function watchPointer(): () => void {
  const watching = new AbortController()
  const options = { capture: true, passive: true, signal: watching.signal }
  addEventListener('pointerover', meet, options)
  addEventListener('pointermove', follow, options)
  addEventListener('pointerdown', press, options)
  addEventListener('mousedown', keepFocus, { capture: true, signal: watching.signal })
  addEventListener('wheel', ({ timeStamp }) => (scrolledAt = timeStamp), options)
  addEventListener('click', hear, { capture: true, signal: watching.signal })
  // A finger is nowhere between two touches.
  addEventListener('pointerup', ({ pointerType }) => (last = pointerType === 'mouse' ? last : undefined), options)
  return () => watching.abort()
}

/**
 * The second click of a double click, and one on a button that has just moved there, were meant for something else. Who
 * clicks on because his first click did nothing is heard as soon as the button has been there long enough.
 */
function isStray({ detail, target, timeStamp }: MouseEvent): boolean {
  // Keys press the button that has the focus.
  if (detail === 0) return false
  const { button, cameAt = Number.NEGATIVE_INFINITY } = under
  const hasJustCome = timeStamp - cameAt < SEEN_MS && button?.contains(target as Node) === true
  // One click may pass several elements that ask.
  const repeats = detail > 1 && heardAt !== undefined && heardAt !== timeStamp
  if (hasJustCome || repeats) return true
  heardAt = timeStamp
  return false
}

/** Whether the user can have seen by now what came by itself: a key that he presses before is for something else. */
export function useSeen(isThere: boolean): () => boolean {
  const since = useRef(Number.POSITIVE_INFINITY)
  useLayoutEffect(() => {
    since.current = isThere ? Date.now() : Number.POSITIVE_INFINITY
  }, [isThere])
  return () => Date.now() - since.current >= SEEN_MS
}

/** For buttons whose place another one may take by itself, just under a pointer that is about to press. */
export const AIMED_CLICKS_ONLY = {
  onClickCapture(event: MouseEvent) {
    if (!isStray(event)) return
    event.stopPropagation()
    // Else it would still send a form, or tick a box of which React hears nothing.
    event.preventDefault()
  },
}
