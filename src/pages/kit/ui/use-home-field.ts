import { type RefObject, useEffect, useId, useRef } from 'react'
import { takeHome } from '#pages/kit/keyboard'

/**
 * For the field of a chat that fills the window: the keyboard comes back to it as it does to a pane. The returned ref is for
 * the talk around the field, in which a press leaves the keyboard where it is, so that texts can be selected.
 */
export function useHomeField<T extends HTMLElement = HTMLDivElement>(
  field: RefObject<HTMLElement | null>,
  fillsWindow = true,
): RefObject<T | null> {
  const id = useId()
  const talk = useRef<T>(null)
  useEffect(() => {
    if (!fillsWindow) return
    const focus = () => field.current?.focus({ preventScroll: true })
    return takeHome({
      paneId: id,
      focus,
      write: focus,
      get body() {
        return talk.current
      },
    })
  }, [field, fillsWindow, id])
  return talk
}
