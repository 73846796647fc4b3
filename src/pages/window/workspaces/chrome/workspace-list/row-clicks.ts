import { type MouseEvent, useRef } from 'react'
import { ROW } from './kept-focus.ts'

/** A double click belongs to the row where it began: when that one has gone, its second half meets a neighbour. */
export function useRowClicks() {
  const first = useRef<Element>(null)

  function keepToRow(event: MouseEvent<HTMLElement>) {
    const row = (event.target as Element).closest(ROW)
    if (event.detail < 2) first.current = row
    else if (row !== first.current) event.stopPropagation()
  }
  return { onClickCapture: keepToRow, onDoubleClickCapture: keepToRow }
}
