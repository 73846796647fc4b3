import { type ReactNode, useState } from 'react'

interface FoldProps {
  summary: ReactNode
  className?: string
  /** Open from the start. */
  unfolded?: boolean
  /** Called each time the user opens it. */
  onOpen?(): void
  children: ReactNode
}

/** A section that the user unfolds. Only then does its content exist. */
export function Fold({ summary, className = '', unfolded = false, onOpen, children }: FoldProps) {
  const [open, setOpen] = useState(unfolded)
  return (
    <details
      className={`task-fold ${className}`}
      open={open}
      onToggle={({ currentTarget }) => {
        if (currentTarget.open && !open) onOpen?.()
        setOpen(currentTarget.open)
      }}
    >
      <summary>{summary}</summary>
      {open && <div>{children}</div>}
    </details>
  )
}
