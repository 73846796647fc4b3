import './mark.css'

interface MarkProps {
  /** 0 is an X. */
  c: number
  /** A faint preview. */
  ghost?: boolean
}

export const Mark = ({ c, ghost }: MarkProps) => (
  <svg viewBox="0 0 24 24" className="game-mark" data-seat={c} data-ghost={ghost || undefined} aria-hidden="true">
    {c === 0 ? <path d="M6 6l12 12M18 6L6 18" /> : <circle cx="12" cy="12" r="6.5" />}
  </svg>
)
