import type { MouseEvent, RefObject } from 'react'

/** For the row of buttons in the frame of a field: between them it looks like the field, and a press there leads into it. */
export const fieldFoot = (field: RefObject<HTMLElement | null>) => ({
  onMouseDown(event: MouseEvent) {
    if (event.target instanceof Element && event.target.closest('button')) return
    event.preventDefault()
    field.current?.focus()
  },
})
