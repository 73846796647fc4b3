import { type RefObject, useEffect } from 'react'
import { afterWriting, isInField, isWriting } from '#pages/kit/keyboard'
import { useWorkspaceVisible } from '#pages/model/panes'

/**
 * Keeps the keyboard in the pane while it is the active one, unless the user writes beside the panes. `src` is the address of
 * what it shows.
 */
export function useKeyboard(root: RefObject<HTMLElement | null>, active: boolean, src: string): void {
  const wanted = useWorkspaceVisible() && active

  useEffect(() => {
    const pane = root.current
    if (!wanted || !pane) return
    // Nothing outside the element that fills the screen can have the focus.
    const take = () => ((document.fullscreenElement as HTMLElement | null) ?? pane).focus({ preventScroll: true })
    const enter = () => {
      if (!isInField() && !pane.contains(document.activeElement)) take()
    }
    // It has become the active one by itself, as when an agent closes the pane in which he writes.
    const callOff = isWriting() ? afterWriting(enter) : undefined
    if (!callOff) enter()
    document.addEventListener('fullscreenchange', take)
    return () => {
      callOff?.()
      document.removeEventListener('fullscreenchange', take)
    }
  }, [wanted, root])

  useEffect(() => {
    // The control that had the focus has gone with the file before.
    const isLost = document.activeElement === document.body && !isWriting()
    if (wanted && src && isLost) root.current?.focus({ preventScroll: true })
  }, [wanted, src, root])
}
