import { type KeyboardEventHandler, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { Backdrop } from './backdrop.tsx'
import { dismissAndForward } from './forward.ts'
import { isTopLayer, useLayer } from './modal.ts'
import { Overlay } from './overlay.tsx'
import { type Place, place } from './place.ts'
import './ui.css'

/** An element that the popover belongs to, or a point of the window. */
export type Anchor = Element | { x: number; y: number }

const boxOf = (anchor: Anchor) =>
  anchor instanceof Element ? anchor.getBoundingClientRect() : new DOMRect(anchor.x, anchor.y)

export interface PopoverProps {
  at: Anchor
  /** Escape, or a press beside it. */
  onClose(): void
  /** Takes Escape over, where it leads one step back. */
  onEscape?(): void
  label: string
  /** Which edge of the anchor it keeps to. */
  align?: 'start' | 'end'
  role?: 'dialog' | 'menu'
  /** A press beside it only closes it, and does not reach the control that lies there. */
  backdrop?: boolean
  className?: string
  onKeyDown?: KeyboardEventHandler
  children: ReactNode
}

/** A floating panel at its anchor: below it when there is room, always within the window. */
export function Popover({
  at,
  onClose,
  onEscape = onClose,
  label,
  align = 'start',
  role = 'dialog',
  backdrop,
  className = '',
  onKeyDown,
  children,
}: PopoverProps) {
  const element = useLayer<HTMLDivElement>(onEscape, 'popover')
  const [where, setWhere] = useState<Place>()

  useLayoutEffect(() => {
    const panel = element.current
    if (!panel) return
    const move = () => {
      const size = { width: panel.offsetWidth, height: panel.scrollHeight }
      setWhere(place(boxOf(at), size, { width: innerWidth, height: innerHeight }, align))
    }
    move()
    const sizes = new ResizeObserver(move)
    sizes.observe(panel)
    // Panes are laid out after the window's event, so what the anchor lies in is watched too.
    for (let around = at instanceof Element ? at.parentElement : null; around; around = around.parentElement)
      sizes.observe(around)
    addEventListener('resize', move)
    return () => {
      sizes.disconnect()
      removeEventListener('resize', move)
    }
  }, [at, align, element])

  const onPress = useEffectEvent(({ target }: Event) => {
    // What was opened from here lies outside too, and has the press to itself.
    if (backdrop || !(target instanceof Node) || !isTopLayer(element)) return
    // The button that opened the popover closes it itself.
    const atHome = element.current?.contains(target) || (at instanceof Element && at.contains(target))
    if (!atHome) onClose()
  })

  useEffect(() => {
    const listener = (event: Event) => onPress(event)
    addEventListener('pointerdown', listener, true)
    return () => removeEventListener('pointerdown', listener, true)
  }, [])

  // Inside a dialog the keyboard stays in it, so its popovers have to be in there too.
  const home = at instanceof Element ? at.closest('[aria-modal]') : null
  return (
    <Overlay place={home ?? document.body}>
      {backdrop && <Backdrop clear onPress={(event) => dismissAndForward(event, onClose)} />}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole lint/a11y/noStaticElementInteractions: it always has a role, and each takes a label */}
      <div
        ref={element}
        className={`ui-popover ${className}`}
        role={role}
        aria-label={label}
        style={where}
        onKeyDown={onKeyDown}
      >
        {children}
      </div>
    </Overlay>
  )
}
