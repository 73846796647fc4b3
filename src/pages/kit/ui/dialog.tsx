import { type ReactNode, useEffect } from 'react'
import { Backdrop } from './backdrop.tsx'
import { IconButton } from './button.tsx'
import { useModalDialog } from './modal.ts'
import { Overlay } from './overlay.tsx'
import { useTurn } from './use-turn.ts'

export interface DialogProps {
  title: string
  /** For screen readers, where it differs from the title. */
  label?: string
  /** Escape, the cross and a press beside the dialog; it may decline while a request runs. */
  onClose(): void
  closeLabel?: string
  /** A request runs whose outcome the user must see: the dialog can't be closed. */
  busy?: boolean
  /** Takes Escape over, in a dialog of several pages where it leads one page back. */
  onEscape?(): void
  /** A press beside the dialog does not close it: it opens unasked and holds what would be lost. */
  sticky?: boolean
  /** Beside the title: where the user is, or a few controls. */
  aside?: ReactNode
  /** The row of buttons at the foot, the one that carries on last. */
  footer?: ReactNode
  width?: number
  className?: string
  children: ReactNode
}

export const Dialog = (props: DialogProps) => useTurn() && <OpenDialog {...props} />

function OpenDialog(props: DialogProps) {
  const {
    title,
    label = title,
    closeLabel = 'Закрыть',
    busy,
    onClose,
    onEscape = onClose,
    sticky,
    aside,
    footer,
    width = 480,
    className = '',
    children,
  } = props
  const element = useModalDialog(() => busy || onEscape())

  // The control that had the focus may have gone with the page before.
  useEffect(() => {
    if (document.activeElement === document.body) element.current?.focus({ preventScroll: true })
  })

  return (
    <Overlay>
      <Backdrop onPress={() => sticky || busy || onClose()}>
        <div
          ref={element}
          className={`ui-dialog ${className}`}
          role="dialog"
          aria-modal="true"
          aria-label={label}
          style={{ width }}
        >
          <header className="ui-dialog-header">
            <h2>{title}</h2>
            {aside}
            <IconButton icon="close" label={closeLabel} disabled={busy} onClick={onClose} />
          </header>
          <div className="ui-dialog-body">{children}</div>
          {footer && <footer className="ui-dialog-footer">{footer}</footer>}
        </div>
      </Backdrop>
    </Overlay>
  )
}
