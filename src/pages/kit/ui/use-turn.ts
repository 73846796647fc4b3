import { useEffect, useState } from 'react'
import { afterWriting, isWriting } from '#pages/kit/keyboard'

/**
 * Whether a dialog may open. One that comes by itself, such as the late answer to something, waits until the user has written
 * his sentence: its buttons would take the letters.
 */
export function useTurn(): boolean {
  const [open, setOpen] = useState(() => !isWriting())
  useEffect(() => (open ? undefined : afterWriting(() => setOpen(true))), [open])
  return open
}
