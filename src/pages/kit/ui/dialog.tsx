import { type ReactNode, useId } from 'react'
import { IconButton } from './button.tsx'
import { useModalDialog } from './modal.ts'
import { Overlay } from './overlay.tsx'

export interface DialogProps {
  title: string
  /** Escape, the cross and a press beside the dialog; it may decline while a request runs. */
  onClose(): void
  /** Beside the title: where the user is, or a few controls. */
  aside?: ReactNode
  /** The row of buttons at the foot, the one that carries on last. */
  footer?: ReactNode
  width?: number
  className?: string
  children: ReactNode
}

export function Dialog({ title, onClose, aside, footer, width = 480, className = '', children }: DialogProps) {
  const element = useModalDialog(onClose)
  const titleId = useId()
  return (
    <Overlay>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape */}
      <div className="ui-backdrop" onMouseDown={(event) => event.target === event.currentTarget && onClose()}>
        <div
          ref={element}
          className={`ui-dialog ${className}`}
          role="dialog"
          aria-modal="true"
          aria-labelledby={titleId}
          style={{ width }}
        >
          <header className="ui-dialog-header">
            <h2 id={titleId}>{title}</h2>
            {aside}
            <IconButton icon="close" label="Закрыть" onClick={onClose} />
          </header>
          <div className="ui-dialog-body">{children}</div>
          {footer && <footer className="ui-dialog-footer">{footer}</footer>}
        </div>
      </div>
    </Overlay>
  )
}
