import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { useFocusBack } from '#pages/kit/ui'

interface InsetProps {
  /** For screen readers. */
  label: string
  onClose(): void
  children: ReactNode
}

/** What a button unfolds in its place. It takes the keyboard; Escape closes it and gives the keyboard back. */
export function Inset({ label, onClose, children }: InsetProps) {
  const element = useRef<HTMLElement>(null)

  useFocusBack()
  useEffect(() => {
    // A field of it may have the keyboard already.
    if (!element.current?.contains(document.activeElement)) element.current?.focus({ preventScroll: true })
    element.current?.scrollIntoView({ block: 'nearest' })
  }, [])

  function leave(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onClose()
  }

  return (
    <section ref={element} className="task-inset" tabIndex={-1} aria-label={label} onKeyDown={leave}>
      {children}
    </section>
  )
}
