import { type ReactNode, useEffect, useRef } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Button, IconButton } from './button.tsx'
import type { Disabled } from './disabled.ts'
import './ui.css'

const SIGNS = { info: 'info', done: 'check', warn: 'alert', fail: 'info' } satisfies Record<string, IconName>

export interface NoticeProps {
  kind?: keyof typeof SIGNS
  /** What the user can do about it. */
  action?: { label: string; run(): void; disabled?: Disabled }
  onClose?(): void
  children: ReactNode
}

/** A message that stands in the page, with the reason and the next step. */
export function Notice({ kind = 'info', action, onClose, children }: NoticeProps) {
  const element = useRef<HTMLDivElement>(null)
  const failure = kind === 'fail' && (typeof children === 'string' ? children : ' ')
  // Below a long form nobody would see why its button did nothing.
  useEffect(() => {
    if (failure && element.current?.closest('.ui-dialog-body')) element.current.scrollIntoView({ block: 'nearest' })
  }, [failure])
  return (
    <div ref={element} className={`ui-notice ui-notice-${kind}`} role={kind === 'fail' ? 'alert' : 'status'}>
      <Icon name={SIGNS[kind]} />
      <div className="ui-notice-text">{children}</div>
      {action && (
        <Button onClick={action.run} disabled={action.disabled}>
          {action.label}
        </Button>
      )}
      {onClose && <IconButton icon="close" label={kind === 'fail' ? 'Закрыть ошибку' : 'Скрыть'} onClick={onClose} />}
    </div>
  )
}
