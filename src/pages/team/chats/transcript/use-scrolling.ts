import { type KeyboardEvent, type TouchEvent, useLayoutEffect, useRef, useState, type WheelEvent } from 'react'
import type { ChatTurn } from '#shared/programs/chats'
import { placeOf, stepBack } from './drawn.ts'

/** A reader who comes this close to the end follows new text again. */
const AT_END_PX = 4
/** A reader who did not scroll up himself still follows from here. */
const NEAR_END_PX = 64
const UP_KEYS = ['PageUp', 'Home', 'ArrowUp']

/** Keeps the end of a chat in view unless the reader has gone up, and says from where on its turns are drawn. */
export function useScrolling(turns: readonly ChatTurn[]) {
  const ref = useRef<HTMLElement>(null)
  const [own] = useState({
    follows: true,
    wentUp: false,
    touchY: 0,
    top: 0,
    width: 0,
    fromEnd: undefined as number | undefined,
  })
  const [start, setStart] = useState(() => stepBack(turns))

  function drawEarlier(box: HTMLElement) {
    if (box.scrollTop >= box.clientHeight) return
    const earlier = stepBack(turns, start)
    if (earlier === start) return
    own.fromEnd = box.scrollHeight - box.scrollTop
    setStart(earlier)
  }

  function scrollTo(box: HTMLElement, top: number) {
    box.scrollTop = top
    own.top = box.scrollTop
  }

  // What the agent does by itself, perhaps every minute, takes nobody away from what he reads.
  const lastId = turns.findLast(({ user }) => user.source !== 'self')?.id
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new turn is what starts the following again
  useLayoutEffect(() => {
    own.follows = true
    own.wentUp = false
  }, [lastId, own])

  useLayoutEffect(() => {
    const box = ref.current
    if (!box) return
    if (own.follows) scrollTo(box, box.scrollHeight)
    // Rows have come in above: what the reader sees stays where it is.
    else if (own.fromEnd !== undefined) scrollTo(box, box.scrollHeight - own.fromEnd)
    own.fromEnd = undefined
    drawEarlier(box)
  })

  // A composer that grows, or a window that narrows, would push the end out of view.
  useLayoutEffect(() => {
    const box = ref.current
    if (!box) return
    const sizes = new ResizeObserver(() => {
      own.width = box.clientWidth
      if (own.follows) box.scrollTop = box.scrollHeight
    })
    sizes.observe(box)
    return () => sizes.disconnect()
  }, [own])

  function goUp() {
    // Where nothing can move, no scrolling would ever bring the reader back.
    if (!ref.current?.scrollTop) return
    own.wentUp = true
    own.follows = false
  }

  const scroller = {
    ref,
    onScroll() {
      const box = ref.current
      // Our own scrolling is reported a picture later, when the reader may have turned the wheel already.
      if (!box || box.scrollTop === own.top) return
      // A panel has opened beside the chat, and the browser keeps the first row in its place. Nobody has left the end, to
      // which the observer is about to go.
      if (own.follows && box.clientWidth !== own.width) return
      const down = box.scrollTop > own.top
      own.top = box.scrollTop
      const gap = box.scrollHeight - box.scrollTop - box.clientHeight
      // The first step of a smooth way up is still at the end.
      if (down && gap < AT_END_PX) own.wentUp = false
      own.follows = !own.wentUp && gap < NEAR_END_PX
      drawEarlier(box)
    },
    onWheel: ({ deltaY }: WheelEvent) => deltaY < 0 && goUp(),
    onKeyDown: ({ key }: KeyboardEvent) => UP_KEYS.includes(key) && goUp(),
    onTouchStart({ touches }: TouchEvent) {
      own.touchY = touches[0]?.clientY ?? 0
    },
    onTouchMove: ({ touches }: TouchEvent) => (touches[0]?.clientY ?? 0) > own.touchY && goUp(),
  }
  return { scroller, first: placeOf(turns, start) }
}
