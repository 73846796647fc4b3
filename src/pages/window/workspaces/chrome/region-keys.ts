import { useEffect } from 'react'
import { focusables, modalDepth } from '#pages/kit/ui'

/** Chats beside the panes, and cards that ask something without taking the focus. */
const BESIDE = '[data-key-region]'

/** The parts of the window that the keyboard goes through, from the terminal outwards. */
const REGIONS = [
  '.pane-frame.active > .pane-body',
  '.pane-frame.active > .pane-head',
  '.split-bar',
  '.title-bar',
  '.sidebar',
  BESIDE,
  // Nearest to the terminal: one step back leads there.
  '.pane-frame.active .limit-banner',
]

const holdsFocus = (region: HTMLElement): boolean => region.contains(document.activeElement)

/** Of a card or chat beside the panes each, of all others the one with the keyboard or else the first. */
function shownRegions(): HTMLElement[] {
  return REGIONS.flatMap((selector) => {
    const shown = [...document.querySelectorAll<HTMLElement>(selector)].filter((region) =>
      region.checkVisibility({ visibilityProperty: true }),
    )
    return selector === BESIDE ? shown : (shown.find(holdsFocus) ?? shown.slice(0, 1))
  })
}

function step(delta: number): void {
  const regions = shownRegions()
  const here = regions.findIndex(holdsFocus)
  const next = regions.at(here < 0 ? 0 : (here + delta) % regions.length)
  if (next) (focusables(next)[0] ?? next).focus()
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
