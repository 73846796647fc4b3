import type { MouseEvent, ReactNode } from 'react'
import './ui.css'

interface BackdropProps {
  /** A press on the backdrop itself, not on what it holds. */
  onPress(event: MouseEvent): void
  /** Unseen, under a menu. It stays until the whole click is over, so no part of that reaches the page. */
  clear?: boolean
  className?: string
  children?: ReactNode
}

/** Covers the page under a dialog or a menu. */
export function Backdrop({ onPress, clear, className = '', children }: BackdropProps) {
  function press(event: MouseEvent) {
    if (event.target !== event.currentTarget) return
    // The browser would take the keyboard from where the closing view has just put it.
    event.preventDefault()
    onPress(event)
  }
  return (
    <div
      className={`${clear ? 'ui-backdrop-clear' : 'ui-backdrop'} ${className}`}
      data-menu-backdrop
      {...(clear ? { onClick: press, onContextMenu: press } : { onMouseDown: press })}
    >
      {children}
    </div>
  )
}
