import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'

interface InsetProps {
  /** For screen readers. */
  label: string
  onClose(): void
  children: ReactNode
}

/** What a button unfolds in its place. It takes the keyboard; Escape closes it and gives the keyboard back. */
export function Inset({ label, onClose, children }: InsetProps) {
  const element = useRef<HTMLElement>(null)

  useEffect(() => {
    const opener = document.activeElement
    const inset = element.current
    inset?.focus({ preventScroll: true })
    inset?.scrollIntoView({ block: 'nearest' })
    return () => {
      const lost = document.activeElement === document.body || inset?.contains(document.activeElement)
      if (lost && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    }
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
