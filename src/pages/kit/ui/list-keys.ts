import type { KeyboardEvent } from 'react'

export interface ListShape {
  /** Past one end the other one follows. */
  wrap?: boolean
  /** Items in a row. With it, Left and Right move too, and Up and Down move by whole rows. */
  columns?: number
}

/** The index that a key leads to from `here` (-1: no item yet); undefined for a key that is not the list's. */
export function nextIndex(key: string, here: number, count: number, { wrap, columns }: ListShape = {}) {
  if (count === 0) return undefined
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  const row = columns ?? 1
  const step = { ArrowDown: row, ArrowUp: -row, ...(columns ? { ArrowRight: 1, ArrowLeft: -1 } : {}) }[key]
  if (step === undefined) return undefined
  if (here < 0) return step > 0 ? 0 : count - 1
  const next = here + step
  if (wrap) return (next + count) % count
  return next >= 0 && next < count ? next : here
}

export interface ArrowKeys {
  /** CSS selector of the items; by default every button. */
  items?: string
  wrap?: boolean
  /** The items lie in rows; how many share one is read from the screen. */
  grid?: boolean
}

export const itemsOf = (list: Element, items = 'button'): HTMLElement[] =>
  [...list.querySelectorAll<HTMLElement>(items)].filter((item) => !item.matches(':disabled'))

function columnsOf(items: readonly HTMLElement[]): number {
  const tops = items.map((item) => item.getBoundingClientRect().top)
  return tops.filter((top) => top === tops[0]).length
}

/** An `onKeyDown` for the element around a list: arrows, Home and End move the focus between its items. */
export const arrowKeys =
  ({ items, wrap, grid }: ArrowKeys = {}) =>
  (event: KeyboardEvent): void => {
    // With a modifier the key is a hotkey; in a field it moves the caret.
    if (event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
    if (event.target instanceof Element && event.target.matches('input, select, textarea')) return
    const all = itemsOf(event.currentTarget, items)
    const here = all.indexOf(document.activeElement as HTMLElement)
    const next = nextIndex(event.key, here, all.length, { wrap, columns: grid ? columnsOf(all) : undefined })
    if (next === undefined) return
    event.preventDefault()
    all[next]?.focus()
  }
