import { type RefObject, useEffect, useRef } from 'react'

const LOBBY = '.game-lobby [role="radio"][aria-checked="true"]'
const BOARD = '.game-board [tabindex="0"]'

/**
 * Brings a new game into view, and gives it the keyboard when the button that started it is gone. The same for the
 * lobby that opens in the place of the panel.
 */
export function useFreshView(area: RefObject<HTMLElement | null>, game = '', lobby: boolean): void {
  const view = game && `${game} ${lobby}`
  const shown = useRef('')
  useEffect(() => {
    if (shown.current === view) return
    shown.current = view
    area.current?.scrollTo({ top: 0 })
    if (document.activeElement !== document.body) return
    area.current?.querySelector<HTMLElement>(lobby ? LOBBY : BOARD)?.focus({ preventScroll: true })
  }, [area, view, lobby])
}
