import { type MouseEvent, useEffect, useState } from 'react'
import { Button, type ButtonProps } from './button.tsx'

/** Long enough to read the question, too short to press it by chance later. */
const ARMED_MS = 4000

interface ConfirmButtonProps extends Omit<ButtonProps, 'children' | 'kind' | 'onClick' | 'onBlur'> {
  label: string
  /** Asks for the second click. */
  confirmLabel: string
  /** How long it waits for that. */
  armedMs?: number
  onConfirm(): void
}

/** Acts on the second click: for what can't be undone. */
export function ConfirmButton({ label, confirmLabel, armedMs = ARMED_MS, onConfirm, ...button }: ConfirmButtonProps) {
  const [armed, setArmed] = useState(false)

  useEffect(() => {
    if (!armed) return
    const timer = setTimeout(setArmed, armedMs, false)
    return () => clearTimeout(timer)
  }, [armed, armedMs])

  function press({ detail }: MouseEvent) {
    // The second click of a double click comes before the question can be read.
    if (armed && detail > 1) return
    setArmed(!armed)
    if (armed) onConfirm()
  }

  return (
    <Button
      {...button}
      kind={armed ? 'danger' : 'plain'}
      data-armed={armed || undefined}
      onClick={press}
      onBlur={() => setArmed(false)}
    >
      {armed ? confirmLabel : label}
    </Button>
  )
}
