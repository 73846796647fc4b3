import type { CSSProperties } from 'react'
import { cardSuit, cardText } from '#shared/online/games'
import { isRed, SuitSign } from './suit.tsx'
import './card.css'

const RANK_RU: Readonly<Record<string, string>> = { J: 'В', Q: 'Д', K: 'К', A: 'Т' }

interface CardProps {
  /** The card's code, such as "10H". */
  c: string
  onClick?(): void
  onFocus?(): void
  sel?: boolean
  /** The card can be played. */
  hot?: boolean
  style?: CSSProperties
  tabIndex?: number
}

export function Card({ c, onClick, onFocus, sel, hot, style, tabIndex }: CardProps) {
  const suit = cardSuit(c)
  const rank = c.slice(0, -1)
  const corner = (
    <span className="card-corner">
      {RANK_RU[rank] ?? rank}
      <SuitSign suit={suit} />
    </span>
  )
  return (
    <button
      type="button"
      className="card"
      aria-label={cardText(c)}
      aria-disabled={!onClick}
      aria-pressed={sel}
      data-red={isRed(suit) || undefined}
      data-hot={hot || undefined}
      style={style}
      tabIndex={tabIndex}
      onFocus={onFocus}
      onClick={onClick}
    >
      {corner}
      <SuitSign suit={suit} />
      {corner}
    </button>
  )
}

export const CardBack = ({ style }: { style?: CSSProperties }) => (
  <span className="card card-back" style={style} aria-hidden="true" />
)

/** Lays the k-th of n cards into an arc. */
export function fan(k: number, n: number, step = 3.2): CSSProperties {
  const d = k - (n - 1) / 2
  return { transform: `translateY(${Math.round((d * d * step) / 3)}px) rotate(${d * step}deg)` }
}
