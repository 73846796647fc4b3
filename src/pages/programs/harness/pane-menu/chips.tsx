import type { ReactNode } from 'react'
import { Button, ListHeading, tip } from '#pages/kit/ui'

interface ChipProps {
  label: ReactNode
  hint?: string
  pressed: boolean
  danger?: boolean
  onClick(): void
}

export const Chip = ({ label, hint, pressed, danger, onClick }: ChipProps) => (
  <Button
    size="small"
    kind={danger ? 'danger' : 'plain'}
    aria-pressed={pressed}
    onClick={onClick}
    {...(hint && tip(hint))}
  >
    {label}
  </Button>
)

export const Section = ({ title, aside, children }: { title: string; aside?: ReactNode; children: ReactNode }) => (
  <section className="agent-section">
    <ListHeading>
      {title}
      {aside && <span>{aside}</span>}
    </ListHeading>
    <div className="agent-chips">{children}</div>
  </section>
)
