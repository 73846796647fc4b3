import type { SyntheticEvent } from 'react'

/** Events inside a pooled terminal that the frame around its slot may handle as its own. */
export const BUBBLE_EVENTS = [
  'onPointerDown',
  'onMouseDown',
  'onDragEnter',
  'onDragOver',
  'onDragLeave',
  'onDrop',
  'onDragOverCapture',
  'onDropCapture',
] as const

export type BubbleEvent = (typeof BUBBLE_EVENTS)[number]

/** Handlers of one element around a slot. */
export interface BubbleRule {
  /** Selector of that element: the nearest one from the slot upwards. */
  closest: string
  // A handler for drag events is given drag events; the names above say which is which.
  // biome-ignore lint/suspicious/noExplicitAny: handlers of several event types share the object
  handlers: Partial<Record<BubbleEvent, (event: any) => void>>
}

/** The event as a handler of `element` expects it. */
const retarget = <Event extends SyntheticEvent>(event: Event, element: Element): Event =>
  new Proxy(event, {
    get(target, name) {
      if (name === 'currentTarget') return element
      const value = Reflect.get(target, name)
      return typeof value === 'function' ? value.bind(target) : value
    },
  })

/** Hands an event of a pooled terminal to the elements around its slot, as if it stood there itself. */
export function bubble(rules: readonly BubbleRule[], slot: Element, name: BubbleEvent, event: SyntheticEvent): void {
  for (const { closest, handlers } of name.endsWith('Capture') ? rules.toReversed() : rules) {
    const handler = handlers[name]
    const element = handler && slot.closest(closest)
    if (!element) continue
    handler(retarget(event, element))
    if (event.isPropagationStopped()) return
  }
}
