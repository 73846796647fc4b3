import type { ReactNode } from 'react'
import { AIMED_CLICKS_ONLY, Button, ListHeading, tip } from '#pages/kit/ui'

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

/** Another section may grow by itself, and move what is below it. */
export const Section = ({ title, aside, children }: { title: string; aside?: ReactNode; children: ReactNode }) => (
  <section className="agent-section" {...AIMED_CLICKS_ONLY}>
    <ListHeading>
      {title}
      {aside && <span>{aside}</span>}
    </ListHeading>
    <div className="agent-chips">{children}</div>
  </section>
)
