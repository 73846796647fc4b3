import type { cardSuit } from '#shared/online/games'

type Suit = ReturnType<typeof cardSuit>

/** On a canvas of 16 units. Drawn, because fonts turn the signs of suits into coloured pictures. */
const SUITS: Readonly<Record<Suit, string>> = {
  S: 'M8 1.4c1.5 2.8 6.4 5 6.4 8.400a3.1 3.1 0 0 1-5.5 1.600c.1 1.4.8 2.4 1.9 3.200H5.200c1.1-.8 1.8-1.8 1.9-3.200a3.1 3.1 0 0 1-5.5-1.600C1.6 6.4 6.5 4.2 8 1.400z',
  C: 'M8 1.200a3.2 3.2 0 0 1 2.7 4.9 3.2 3.2 0 1 1-1.8 5c.1 1.5.8 2.6 1.9 3.500H5.200c1.1-.9 1.8-2 1.9-3.500a3.2 3.2 0 1 1-1.8-5A3.2 3.2 0 0 1 8 1.200z',
  D: 'M8 1.200c1.4 2.6 3.3 4.9 5.3 6.8-2 1.9-3.9 4.2-5.3 6.800C6.6 12.2 4.7 9.9 2.7 8c2-1.9 3.9-4.2 5.3-6.800z',
  H: 'M8 14.300C3.6 10.7 1.5 8.1 1.5 5.600A3.5 3.5 0 0 1 8 3.800a3.5 3.5 0 0 1 6.5 1.800c0 2.5-2.1 5.1-6.5 8.700z',
}

export const isRed = (suit: Suit) => suit === 'D' || suit === 'H'

export const SuitSign = ({ suit }: { suit: Suit }) => (
  <svg viewBox="0 0 16 16" className="suit" data-red={isRed(suit) || undefined} aria-hidden="true">
    <path d={SUITS[suit]} />
  </svg>
)
