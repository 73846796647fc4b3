import { type RefObject, useLayoutEffect, useRef } from 'react'
import { reduceMotion } from '#pages/kit/ui'
import { gestureActive, type Rect } from '#pages/model/layout'

const MOVE_MS = 170
export const ENTER_MS = 180
export const EXIT_MS = 140
export const EASE = 'cubic-bezier(.2,.8,.2,1)'

/** Moves an element that already stands at its new place from its old one, so that nothing inside sees other sizes. */
export function flipFrames(from: Rect, to: Rect): Keyframe[] | undefined {
  const sameSize = from.w === to.w && from.h === to.h
  if ((sameSize && from.x === to.x && from.y === to.y) || !(to.w > 0 && to.h > 0)) return undefined
  const start = `translate(${from.x - to.x}px, ${from.y - to.y}px)`
  if (sameSize) return [{ transform: start }, { transform: 'none' }]
  const cut = `inset(0 ${Math.max(0, to.w - from.w)}px ${Math.max(0, to.h - from.h)}px 0)`
  return [
    { transform: start, clipPath: cut },
    { transform: 'none', clipPath: 'inset(0 0 0 0)' },
  ]
}

/** Plays a move; the last one wins. Where elements can't animate, they simply stand at their places. */
export function playMove(element: HTMLElement, from: Rect, to: Rect): void {
  const frames = flipFrames(from, to)
  if (!frames || typeof element.animate !== 'function') return
  for (const animation of element.getAnimations()) animation.cancel()
  element.animate(frames, { duration: MOVE_MS, easing: EASE })
}

interface FlipOptions {
  enabled: boolean
  /** Set before a change that the user's own hand has already shown; cleared by every change. */
  skip: RefObject<boolean>
}

/** Lets a canvas window glide to a place that something other than the pointer gave it. */
export function useGeomFlip(element: RefObject<HTMLElement | null>, geom: Rect, { enabled, skip }: FlipOptions): void {
  const { x, y, w, h } = geom
  const previous = useRef<Rect>(undefined)
  useLayoutEffect(() => {
    const from = previous.current
    const skipped = skip.current
    previous.current = { x, y, w, h }
    skip.current = false
    if (!from || !element.current || !enabled || skipped || gestureActive() || reduceMotion()) return
    playMove(element.current, from, previous.current)
  }, [element, enabled, skip, x, y, w, h])
}
