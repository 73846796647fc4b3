import { useCallback, useEffect, useRef } from 'react'
import { setPanesInteracting } from '#pages/model/browser'
import { beginGesture } from '#pages/model/layout'

interface PointerDrag {
  cursor: string
  onMove(event: PointerEvent): void
  onEnd(): void
}

/** Over the whole page, so that nothing below changes the cursor, selects text or answers the pointer. */
function shieldPage(cursor: string): HTMLElement {
  const shield = document.createElement('div')
  shield.className = 'drag-shield'
  shield.style.cursor = cursor
  document.body.append(shield)
  return shield
}

function beginDrag({ cursor, onMove, onEnd }: PointerDrag): () => void {
  // Only with the first step: a press that never moves is a click, or half of a double click.
  let shield: HTMLElement | undefined
  setPanesInteracting(true)
  return beginGesture(
    (event) => {
      shield ??= shieldPage(cursor)
      onMove(event)
    },
    () => {
      shield?.remove()
      onEnd()
      setPanesInteracting(false)
    },
  )
}

/** Starts drags that end with the view at the latest. */
export function usePointerDrag(): (drag: PointerDrag) => void {
  const end = useRef<() => void>(undefined)
  useEffect(() => () => end.current?.(), [])
  return useCallback((drag) => {
    end.current?.()
    end.current = beginDrag(drag)
  }, [])
}
