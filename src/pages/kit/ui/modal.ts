import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { bringsText, endWaiting, giveBack, giveKeyboardTo, noteOpener, TEXT_FIELDS } from '#pages/kit/keyboard'
import { cycleFocus } from './focus.ts'
import { pushOccluder } from './occluders.ts'

/** Everything that lies over the page, in the order of opening: the last one has the keyboard. */
const layers: RefObject<HTMLElement | null>[] = []
/** The dialogs among them. */
const modalStack: symbol[] = []

declare global {
  /** For a look from the developer tools. */
  var __modalStack: readonly symbol[]
}
globalThis.__modalStack = modalStack

/** How many dialogs are open. Views with an Escape key of their own leave it to them. */
export const modalDepth = (): number => modalStack.length

export const isTopLayer = (layer: RefObject<HTMLElement | null>): boolean => layers.at(-1) === layer

function remove<T>(stack: T[], item: T): void {
  const place = stack.indexOf(item)
  if (place >= 0) stack.splice(place, 1)
}

/** For a view none of whose controls can have the keyboard. From then on a press between them leads here first. */
function hold(view: HTMLElement): void {
  view.tabIndex = -1
  view.focus({ preventScroll: true })
}

/** Holds the keyboard in an element over the page, and gives the focus back when it goes. */
export function useLayer<T extends HTMLElement>(onClose: () => void, kind: 'dialog' | 'popover'): RefObject<T | null> {
  const container = useRef<T>(null)
  const close = useEffectEvent(onClose)
  // Read during render: a field of the layer may take the focus before any effect runs.
  const [focusedBefore] = useState(() => document.activeElement)

  useLayoutEffect(() => {
    const element = container.current
    const token = Symbol(`modal:${element?.className ?? '?'}`)
    layers.push(container)
    if (kind === 'dialog') modalStack.push(token)
    const release = pushOccluder()
    if (element && !element.contains(document.activeElement)) hold(element)
    let inside = document.activeElement as HTMLElement
    let focusedNext = focusedBefore
    if (element) noteOpener(element, focusedBefore)

    /** A field that is disabled has the keyboard again later. */
    function keepInside(view: HTMLElement) {
      if (!inside.isConnected || inside.matches(':disabled')) hold(view)
      if (inside.isConnected) giveKeyboardTo(inside)
    }
    function onKeyDown(event: KeyboardEvent) {
      if (!isTopLayer(container)) return
      const focused = document.activeElement
      // After a press between its controls, or when the one with the focus has gone.
      if (element && (focused === document.body || focused === element) && bringsText(event)) {
        if (inside.matches(TEXT_FIELDS)) keepInside(element)
        else {
          // The next blank would press a button, also one that is enabled again meanwhile.
          endWaiting()
          hold(element)
        }
      }
      if (event.key === 'Escape') {
        event.preventDefault()
        event.stopPropagation()
        close()
      } else if (event.key === 'Tab' && container.current) cycleFocus(container.current, event)
    }
    /** What the page below wants to focus meanwhile, such as the terminal of a new pane, has to wait for the dialog. */
    function onFocusIn({ target }: FocusEvent) {
      if (!element || !(target instanceof HTMLElement) || target === element) return
      if (element.contains(target)) inside = target
      // The field of a dialog that is just opening takes the focus before its dialog is the upper one.
      else if (kind === 'dialog' && isTopLayer(container) && !target.closest('[aria-modal]')) {
        focusedNext = target
        keepInside(element)
      }
    }
    addEventListener('keydown', onKeyDown, true)
    addEventListener('focusin', onFocusIn, true)

    return () => {
      removeEventListener('keydown', onKeyDown, true)
      removeEventListener('focusin', onFocusIn, true)
      release()
      const wasOnTop = isTopLayer(container)
      remove(layers, container)
      remove(modalStack, token)
      if (wasOnTop) giveBack(focusedNext)
    }
  }, [kind, focusedBefore])

  return container
}

/**
 * The one way in which a dialog becomes modal: attach the result to the element with the dialog role.
 * Only `onClose` is called; whether the dialog then goes is its owner's business.
 */
export const useModalDialog = <T extends HTMLElement = HTMLDivElement>(onClose: () => void): RefObject<T | null> =>
  useLayer<T>(onClose, 'dialog')
