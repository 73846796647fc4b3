import { type UIEvent, useState } from 'react'

/** A list's height as a share of the window's, as in the style sheet, and the least that a card measures. */
const HEIGHT = 0.7
const CARD_PX = 120
const DRAWN_AT_ONCE = 10
/** So near to the end of a list, the next cards are drawn. */
const AHEAD_PX = 600

/** How many cards of a list the user has come to: a project's past may hold thousands. */
export function useDrawn(count: number) {
  const [drawn, setDrawn] = useState(() => Math.ceil((innerHeight * HEIGHT) / CARD_PX) + 2)

  function onScroll({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) {
    if (drawn < count && scrollHeight - scrollTop - clientHeight < AHEAD_PX) setDrawn(drawn + DRAWN_AT_ONCE)
  }

  return { drawn, onScroll }
}
