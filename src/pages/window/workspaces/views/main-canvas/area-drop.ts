import { type DragEvent, useMemo, useState } from 'react'
import { hasCanvasPaneDrag, readCanvasPaneDrag } from '../drag/payload.ts'
import { bringToCanvas } from './focus.ts'

export interface AreaDrop {
  onDragOverCapture(event: DragEvent): void
  onDragLeave(event: DragEvent): void
  onDropCapture(event: DragEvent): void
}

/** The main canvas takes every drag of panes, before the panes on it see it. */
export function useAreaDrop(): [over: boolean, handlers: AreaDrop] {
  const [over, setOver] = useState(false)
  const handlers = useMemo((): AreaDrop => {
    const take = (event: DragEvent): boolean => {
      if (!hasCanvasPaneDrag(event.dataTransfer)) return false
      event.preventDefault()
      event.stopPropagation()
      return true
    }
    return {
      onDragOverCapture(event) {
        if (!take(event)) return
        event.dataTransfer.dropEffect = 'copy'
        setOver(true)
      },
      onDragLeave({ currentTarget, relatedTarget }) {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false)
      },
      onDropCapture(event) {
        if (!take(event)) return
        setOver(false)
        bringToCanvas(readCanvasPaneDrag(event.dataTransfer))
      },
    }
  }, [])
  return [over, handlers]
}
