import type { ReactNode } from 'react'
import './states.css'

interface BadgeProps {
  /** The colour of a state; without one the badge is grey. */
  tone?: 'accent' | 'run' | 'warn' | 'fail'
  children: ReactNode
}

/** A word or a count beside a name. */
export const Badge = ({ tone, children }: BadgeProps) => (
  <span className="ui-badge" data-tone={tone}>
    {children}
  </span>
)
