import { type PointerEvent as ReactPointerEvent, type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { at8, place } from './squares.ts'

/** A press that moves less is a click. */
const DRAG_FROM_PX = 5

interface DragOptions {
  board: RefObject<HTMLElement | null>
  turned: boolean
  isMovable(square: number): boolean
  onStart(from: number): void
  onDrop(from: number, to: number): void
}

interface Press {
  from: number
  x: number
  y: number
  pointerId: number
}

/** Lets the pointer carry a piece. The piece follows it directly: drawing the board anew for each step would lag. */
export function usePieceDrag({ board, turned, isMovable, onStart, onDrop }: DragOptions) {
  const [press, setPress] = useState<Press>()
  const [drag, setDrag] = useState<{ over?: number }>()

  const pieceAt = (square: number) => board.current?.querySelector<HTMLElement>(`[data-square="${square}"]`)

  const follow = useEffectEvent((event: PointerEvent) => {
    const element = board.current
    if (!press || !element || event.pointerId !== press.pointerId) return
    const piece = pieceAt(press.from)
    if (!piece) {
      setDrag(undefined)
      return setPress(undefined)
    }
    if (!drag) {
      if (Math.hypot(event.clientX - press.x, event.clientY - press.y) < DRAG_FROM_PX) return
      // From now on the pointer belongs to the board, so that no square takes the release for a click.
      element.setPointerCapture(event.pointerId)
      onStart(press.from)
    }
    const { left, top, width } = element.getBoundingClientRect()
    const half = width / 16
    piece.style.transition = 'none'
    piece.style.zIndex = '2'
    piece.style.transform = `translate(${event.clientX - left - half}px, ${event.clientY - top - half}px) scale(1.14)`
    const over = at8(element, event.clientX, event.clientY, turned)
    if (!drag || drag.over !== over) setDrag({ over })
  })

  const release = useEffectEvent((event: PointerEvent) => {
    const element = board.current
    if (!press || !element || event.pointerId !== press.pointerId) return
    setPress(undefined)
    setDrag(undefined)
    const piece = pieceAt(press.from)
    if (!drag || !piece) return
    // Back to its square, unless the move that follows draws it elsewhere.
    piece.style.transition = ''
    piece.style.zIndex = ''
    piece.style.transform = place(press.from, turned)
    const to = event.type === 'pointerup' ? at8(element, event.clientX, event.clientY, turned) : undefined
    if (to !== undefined && to !== press.from) onDrop(press.from, to)
  })

  useEffect(() => {
    if (!press) return
    const end = new AbortController()
    const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', listener: (event: PointerEvent) => void) =>
      window.addEventListener(type, listener, { signal: end.signal })
    listen('pointermove', follow)
    listen('pointerup', release)
    listen('pointercancel', release)
    return () => end.abort()
  }, [press])

  return {
    over: drag?.over,
    onPointerDown({ button, currentTarget, clientX, clientY, pointerId }: ReactPointerEvent<HTMLElement>) {
      const from = at8(currentTarget, clientX, clientY, turned)
      if (button === 0 && from !== undefined && isMovable(from)) setPress({ from, x: clientX, y: clientY, pointerId })
    },
  }
}
