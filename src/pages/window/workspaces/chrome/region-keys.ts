import { useEffect } from 'react'
import { focusables, modalDepth } from '#pages/kit/ui'

/** The parts of the window that the keyboard goes through, from the terminal outwards. */
const REGIONS = [
  '.pane-frame.active > .pane-body',
  '.pane-frame.active > .pane-head',
  '.split-bar',
  '.title-bar',
  '.sidebar',
  // A card that asks something without taking the focus.
  '[data-key-region]',
  // Nearest to the terminal: one step back leads there.
  '.pane-frame.active .limit-banner',
]

const firstIn = (selector: string): HTMLElement | undefined => {
  for (const region of document.querySelectorAll<HTMLElement>(selector)) {
    if (region.checkVisibility({ visibilityProperty: true })) return focusables(region)[0] ?? region
  }
  return undefined
}

function step(delta: number): void {
  const regions = REGIONS.flatMap((selector) => firstIn(selector) ?? [])
  const from = REGIONS.find((selector) => document.activeElement?.closest(selector))
  const here = from ? regions.findIndex((element) => element.closest(from)) : -1
  const next = here < 0 ? 0 : here + delta
  regions.at(next % regions.length)?.focus()
}

/** Programs in terminals need Tab for themselves: Ctrl+F6 leads out to the bars, and Escape back in. */
export function useRegionKeys(): void {
  useEffect(() => {
    const ending = new AbortController()
    let left: Element | null = null

    function onRegionKey(event: KeyboardEvent): void {
      const { key, ctrlKey, altKey, metaKey, shiftKey } = event
      if (key !== 'F6' || !ctrlKey || altKey || metaKey || modalDepth() > 0) return
      event.preventDefault()
      event.stopPropagation()
      const { activeElement } = document
      if (activeElement?.closest('.xterm')) left = activeElement
      step(shiftKey ? -1 : 1)
    }

    function onEscape({ key, target, defaultPrevented }: KeyboardEvent): void {
      const typing = target instanceof Element && target.matches('input, textarea')
      if (key !== 'Escape' || defaultPrevented || typing || !(left instanceof HTMLElement)) return
      left.focus()
      left = null
    }

    addEventListener('keydown', onRegionKey, { capture: true, signal: ending.signal })
    // After all others: what is open closes first.
    addEventListener('keydown', onEscape, { signal: ending.signal })
    return () => ending.abort()
  }, [])
}
