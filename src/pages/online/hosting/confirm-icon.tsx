import { useState } from 'react'
import type { IconName } from '#pages/kit/icons'
import { Button, IconButton } from '#pages/kit/ui'

interface Props {
  icon: IconName
  label: string
  confirmLabel: string
  /** What was confirmed is being done. */
  busy: boolean | undefined
  onConfirm(): void
}

/** An icon that turns into the question, whose press acts. Escape takes it back. */
export function ConfirmIcon({ icon, label, confirmLabel, busy, onConfirm }: Props) {
  const [armed, setArmed] = useState(false)
  if (!armed) return <IconButton icon={icon} label={label} onClick={() => setArmed(true)} />
  return (
    <Button
      kind="danger"
      size="small"
      disabled={busy}
      autoFocus
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        setArmed(false)
      }}
      // The second click of a double click comes before the question can be read.
      onClick={({ detail }) => detail < 2 && onConfirm()}
    >
      {confirmLabel}
    </Button>
  )
}
