import type { ReactNode, SyntheticEvent } from 'react'
import { createPortal } from 'react-dom'
import './ui.css'

const keep = (event: SyntheticEvent) => event.stopPropagation()
/** React hands events on to the view that drew the overlay: a press in a menu must not drag the pane below it. */
const sealed = {
  onPointerDown: keep,
  onMouseDown: keep,
  onClick: keep,
  onDoubleClick: keep,
  onContextMenu: keep,
  onKeyDown: keep,
  onFocus: keep,
  onWheel: keep,
  onDragStart: keep,
  onDragOver: keep,
  onDrop: keep,
  onPaste: keep,
}

/** Draws above the page, wherever the view that needs it stands. */
export const Overlay = ({ place = document.body, children }: { place?: Element; children: ReactNode }) =>
  createPortal(
    <div className="ui-overlay" {...sealed}>
      {children}
    </div>,
    place,
  )
