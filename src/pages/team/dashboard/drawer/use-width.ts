import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { ofWindow } from '#pages/kit/system'
import { beginGesture } from '#pages/model/layout'

const WIDTH_DEFAULT = 400
const WIDTH_MIN = 300
const WIDTH_MAX = 1000
const MOST_OF_WINDOW = 0.75

const clampWidth = (width: number): number =>
  Math.round(Math.max(WIDTH_MIN, Math.min(width, WIDTH_MAX, innerWidth * MOST_OF_WINDOW)))

function keptWidth(): number {
  const kept = Number(ofWindow.read('yelto.drawerWidth'))
  return clampWidth(kept > 0 ? kept : WIDTH_DEFAULT)
}

/** The drawer's width, and what the strip along its edge does. */
export function useDrawerWidth() {
  const [width, setWidth] = useState(keptWidth)
  const endDrag = useRef<() => void>(undefined)

  useEffect(() => {
    const fit = () => setWidth(keptWidth())
    addEventListener('resize', fit)
    return () => {
      removeEventListener('resize', fit)
      endDrag.current?.()
    }
  }, [])

  function keep(next: number) {
    ofWindow.write('yelto.drawerWidth', next === WIDTH_DEFAULT ? null : String(next))
    setWidth(clampWidth(next))
  }

  function onPointerDown({ button, clientX, currentTarget }: PointerEvent) {
    const drawer = currentTarget.parentElement
    if (button !== 0 || !drawer) return
    const { classList } = document.documentElement
    let now = width
    classList.add('resizing-columns')
    endDrag.current = beginGesture(
      (move) => {
        now = clampWidth(width + clientX - move.clientX)
        drawer.style.width = `${now}px`
      },
      () => {
        classList.remove('resizing-columns')
        keep(now)
      },
    )
  }

  return { width, strip: { onPointerDownCapture: onPointerDown, onDoubleClick: () => keep(WIDTH_DEFAULT) } }
}
