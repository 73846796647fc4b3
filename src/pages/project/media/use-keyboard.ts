import { type RefObject, useEffect } from 'react'
import { useWorkspaceVisible } from '#pages/model/panes'

/** Keeps the keyboard in the pane while it is the active one. `src` is the address of what it shows. */
export function useKeyboard(root: RefObject<HTMLElement | null>, active: boolean, src: string): void {
  const wanted = useWorkspaceVisible() && active

  useEffect(() => {
    const pane = root.current
    if (!wanted || !pane) return
    // Nothing outside the element that fills the screen can have the focus.
    const take = () => ((document.fullscreenElement as HTMLElement | null) ?? pane).focus({ preventScroll: true })
    if (!pane.contains(document.activeElement)) take()
    document.addEventListener('fullscreenchange', take)
    return () => document.removeEventListener('fullscreenchange', take)
  }, [wanted, root])

  useEffect(() => {
    // The control that had the focus has gone with the file before.
    if (wanted && src && document.activeElement === document.body) root.current?.focus({ preventScroll: true })
  }, [wanted, src, root])
}
