import { type PointerEvent, type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { tip } from '#pages/kit/ui'
import { findCorners, type SplitResizer } from '#pages/model/layout'
import { usePointerDrag } from '../motion/drag.ts'
import { LAYOUT_EVENT, type SplitArea } from './split-area.ts'

interface Corner {
  x: number
  y: number
  bars: SplitResizer[]
}

function cornersOf(bars: SplitResizer[]): Corner[] {
  const strips = bars.map(({ axis, x, y, w, h }) => ({ axis, left: x, top: y, right: x + w, bottom: y + h }))
  return findCorners(strips).map(({ x, y, strips: met }) => ({ x, y, bars: met.map((index) => bars[index]!) }))
}

const signature = (corners: readonly Corner[]): string =>
  corners.map(({ x, y }) => `${Math.round(x)}:${Math.round(y)}`).join('|')

interface SplitCornersProps {
  area: SplitArea
  root: RefObject<HTMLElement | null>
}

/** Handles where bars meet: they move the splits of both axes together. */
export function SplitCorners({ area, root }: SplitCornersProps) {
  const [corners, setCorners] = useState<Corner[]>([])
  const dragging = useRef(false)
  const drag = usePointerDrag()

  const recompute = useCallback(() => {
    if (dragging.current) return
    const next = cornersOf(area.placedBars)
    setCorners((last) => (signature(last) === signature(next) ? last : next))
  }, [area])

  useEffect(() => {
    const element = root.current
    recompute()
    element?.addEventListener(LAYOUT_EVENT, recompute)
    return () => element?.removeEventListener(LAYOUT_EVENT, recompute)
  }, [root, recompute])

  function onPointerDown(event: PointerEvent, index: number) {
    event.preventDefault()
    event.stopPropagation()
    // Asked for now: a grid that was built anew has other splits at the same places.
    const bars = cornersOf(area.placedBars)[index]?.bars ?? []
    const moves = bars.flatMap(({ id, axis }) => {
      const move = area.takeBar(id, axis === 'x' ? event.clientX : event.clientY)
      return move ? [({ clientX, clientY }: MouseEvent) => move(axis === 'x' ? clientX : clientY)] : []
    })
    if (moves.length === 0) return
    dragging.current = true
    drag({
      cursor: 'nwse-resize',
      onMove(step) {
        for (const move of moves) move(step)
      },
      onEnd() {
        dragging.current = false
        recompute()
        area.releaseBars()
      },
    })
  }

  return corners.map((corner, index) => (
    <div
      key={`${Math.round(corner.x)}:${Math.round(corner.y)}`}
      className="split-corner"
      style={{ left: corner.x, top: corner.y }}
      {...tip('Потяните угол — соседние терминалы поменяют размер сразу по двум осям')}
      onPointerDown={(event) => onPointerDown(event, index)}
    />
  ))
}
