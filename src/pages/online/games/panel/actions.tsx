import type { MouseEvent, ReactNode } from 'react'
import { Button, tip, useMoment } from '#pages/kit/ui'

export interface PanelAction {
  id: string
  label: string
  /** One of `ICONS`. */
  icon: ReactNode
  onClick(): void
  disabled?: boolean
  danger?: boolean
  /** Asks for a second click. */
  confirm?: string
  title?: string
}

/** Long enough to read the question, too short to press it by chance later. */
const ARMED_MS = 3500

export function Actions({ actions }: { actions: readonly PanelAction[] }) {
  const [armed, arm] = useMoment<string>(ARMED_MS)

  function press({ id, confirm, onClick }: PanelAction, { detail }: MouseEvent) {
    if (confirm && armed !== id) return arm(id)
    // The second click of a double click comes before the question can be read.
    if (confirm && detail > 1) return
    arm(undefined)
    onClick()
  }

  return (
    <div className="game-actions">
      {actions.map((action) => (
        <Button
          key={action.id}
          kind={action.danger ? 'danger' : 'plain'}
          disabled={action.disabled}
          data-armed={armed === action.id || undefined}
          onClick={(event) => press(action, event)}
          {...tip(action.title ?? action.label)}
        >
          {action.icon}
          {armed === action.id ? action.confirm : action.label}
        </Button>
      ))}
    </div>
  )
}
