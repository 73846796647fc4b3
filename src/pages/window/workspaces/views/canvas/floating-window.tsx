import { type PointerEvent, type RefObject, useLayoutEffect, useRef } from 'react'
import { RESIZE_CURSORS, type ResizeHandle } from '#pages/kit/ui'
import {
  type AreaBounds,
  boundsOf,
  moveRect,
  RESIZE_HANDLES,
  type Rect,
  resizeRect,
  type Side,
} from '#pages/model/layout'
import type { PaneGeom } from '#shared/window/state'
import { usePointerDrag } from '../motion/drag.ts'
import { useGeomFlip } from '../motion/flip.ts'
import { putBox } from '../split/split-area.ts'

/** A press of an arrow key moves or resizes a window so far. */
const KEY_STEP = 24
const STEPS: Record<Side, [number, number]> = {
  left: [-KEY_STEP, 0],
  right: [KEY_STEP, 0],
  top: [0, -KEY_STEP],
  bottom: [0, KEY_STEP],
}

interface FloatingWindowOptions {
  /** Where the window stands when no hand is on it. */
  geom: PaneGeom
  /** Maximised or in a split cell: the geometry waits, and no hand moves the window. */
  fills: boolean
  native: boolean
  onFocus(): void
  /** The place that the user gave the window. */
  onCommit(geom: Rect): void
  /** After every gesture, also one without a step. */
  onEnd(): void
}

/** A window on a canvas: its hand works on the element itself, and the store hears of the result. */
export function useFloatingWindow(
  element: RefObject<HTMLElement | null>,
  { geom, fills, native, onFocus, onCommit, onEnd }: FloatingWindowOptions,
) {
  const drag = usePointerDrag()
  const held = useRef(false)
  const skip = useRef(false)

  // On every render: a window that was let go outside the canvas has to come back even if its saved geometry didn't change.
  useLayoutEffect(() => {
    const window = element.current
    if (!window) return
    window.style.zIndex = fills ? '' : String(geom.z)
    if (fills) window.style.left = window.style.top = window.style.width = window.style.height = ''
    else if (!held.current) putBox(window, geom)
  })
  useGeomFlip(element, geom, { enabled: !fills && !native, skip })

  const canvasSize = (): AreaBounds | undefined => boundsOf(element.current?.parentElement)

  function follow(event: PointerEvent, cursor: string, step: (dx: number, dy: number) => Rect): void {
    let last: Rect | undefined
    const { clientX, clientY } = event
    held.current = true
    drag({
      cursor,
      onMove(move) {
        last = step(move.clientX - clientX, move.clientY - clientY)
        if (element.current) putBox(element.current, last)
      },
      onEnd() {
        held.current = false
        if (last) commit(last)
        onEnd()
      },
    })
  }

  function commit({ x, y, w, h }: Rect): void {
    skip.current = true
    onCommit({ x, y, w, h })
  }

  function startMove(event: PointerEvent): void {
    event.preventDefault()
    onFocus()
    if (fills) return
    const canvas = canvasSize()
    follow(event, 'grabbing', (dx, dy) => moveRect(geom, dx, dy, canvas))
  }

  function startResize(event: PointerEvent, handle: ResizeHandle): void {
    event.preventDefault()
    event.stopPropagation()
    onFocus()
    follow(event, RESIZE_CURSORS[handle], (dx, dy) => resizeRect(handle, geom, dx, dy))
  }

  function onArrow(side: Side, resize: boolean): void {
    if (fills) return
    const [dx, dy] = STEPS[side]
    commit(resize ? resizeRect('se', geom, dx, dy) : moveRect(geom, dx, dy, canvasSize()))
    onEnd()
  }

  const handles =
    !fills &&
    RESIZE_HANDLES.map((handle) => (
      <div
        key={handle}
        className={`window-handle window-handle-${handle}`}
        style={{ cursor: RESIZE_CURSORS[handle] }}
        onPointerDown={(event) => startResize(event, handle)}
      />
    ))
  return { startMove, onArrow, handles }
}
