import { useEffect, useState } from 'react'
import { IconButton } from '#pages/kit/ui'

const ARMED_MS = 3000

/** Removes at the second click. */
export function RemoveButton({ onConfirm }: { onConfirm(): void }) {
  const [armed, setArmed] = useState(false)

  useEffect(() => {
    if (!armed) return
    const timer = setTimeout(setArmed, ARMED_MS, false)
    return () => clearTimeout(timer)
  }, [armed])

  return (
    <IconButton
      icon="trash"
      size={14}
      label={armed ? 'Точно удалить?' : 'Удалить'}
      aria-label={armed ? 'Точно удалить?' : 'Удалить рутину'}
      data-danger={armed || undefined}
      onClick={armed ? onConfirm : () => setArmed(true)}
    />
  )
}
