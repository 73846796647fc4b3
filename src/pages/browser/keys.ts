import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent } from 'react'

/** What keys ask of a pane, whether they were pressed in its bars or in its web page. */
export interface PaneActions {
  openFind(): void
  beginEdit(): void
  openNewTab(): void
  /** The next click in the web page points at an element, or no longer does. */
  togglePick(): void
  /** Without a value, the opposite of now. */
  setFullscreen(on?: boolean): void
}

/** Answers whether the press was the pane's. Letters match by their place too, as in a Cyrillic layout. */
export function chromeKey(event: KeyboardEvent, paneId: string, actions: PaneActions): boolean {
  const { key, code, altKey, shiftKey, target } = event
  const ctrl = event.ctrlKey || event.metaKey
  const bare = !ctrl && !shiftKey && !altKey
  const withCtrl = (letter: string) => ctrl && !altKey && (key.toUpperCase() === letter || code === `Key${letter}`)
  // In a text some systems move the caret so.
  const steps = altKey && !ctrl && !shiftKey && !(target instanceof HTMLInputElement)
  const rows: [matches: boolean, run: () => void][] = [
    [withCtrl('C') && shiftKey, actions.togglePick],
    [withCtrl('F') && !shiftKey, actions.openFind],
    [withCtrl('L') && !shiftKey, actions.beginEdit],
    [withCtrl('T') && !shiftKey, actions.openNewTab],
    [withCtrl('R') || (key === 'F5' && !altKey), () => yelto.browserReload(paneId)],
    [steps && key === 'ArrowLeft', () => yelto.browserBack(paneId)],
    [steps && key === 'ArrowRight', () => yelto.browserForward(paneId)],
    [key === 'F12' && bare, () => yelto.browserOpenDevTools(paneId)],
    [key === 'F11' && bare, actions.setFullscreen],
  ]
  const run = rows.find(([matches]) => matches)?.[1]
  if (!run) return false
  event.preventDefault()
  event.stopPropagation()
  run()
  return true
}

/** Keys of the web page, which the main process hands on. Only the view that is `shown` follows them. */
export function usePageKeys(paneId: string, shown: boolean, actions: PaneActions): void {
  const act = useEffectEvent((from: { paneId: string }, run: (actions: PaneActions) => void) => {
    if (from.paneId === paneId && shown) run(actions)
  })
  useEffect(() => {
    const ends = [
      yelto.onBrowserFocusUrl((event) => act(event, (pane) => pane.beginEdit())),
      yelto.onBrowserFocusFind((event) => act(event, (pane) => pane.openFind())),
      yelto.onBrowserFullscreenToggle((event) => act(event, (pane) => pane.setFullscreen(event.on))),
      yelto.onBrowserEscape((event) => act(event, (pane) => pane.setFullscreen(false))),
    ]
    return () => {
      for (const end of ends) end?.()
    }
  }, [])
}

/** The pane whose bars have the keyboard. */
let holder: object | undefined

/** While the keyboard is in the pane's bars, the main process turns F5, F11 and F12 to its page and not to the window. */
export function useChromeFocus(paneId: string, root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    function follow(focused: EventTarget | null) {
      const inside = focused instanceof Node && root.current?.contains(focused) === true
      if (inside === (holder === root)) return
      holder = inside ? root : undefined
      yelto.browserChromeFocus(inside ? paneId : '')
    }
    const listening = new AbortController()
    const { signal } = listening
    addEventListener('focusin', ({ target }) => follow(target), { signal, capture: true })
    addEventListener('focusout', ({ relatedTarget }) => follow(relatedTarget), { signal, capture: true })
    // A field that is taken away while it has the focus says nothing.
    addEventListener('blur', () => follow(null), { signal })
    return () => {
      listening.abort()
      follow(null)
    }
  }, [paneId, root])
}

/** For buttons whose press leaves the keyboard where it is. */
export const KEEPS_FOCUS = { onMouseDown: (event: { preventDefault(): void }) => event.preventDefault() }
