import type { ReactNode } from 'react'
import type { GameId } from '#shared/online/games'
import './table.css'

const WIDE: ReadonlySet<string> = new Set<GameId>(['durak', 'battleship'])

/** Laid out on a wide table; the others have a square board. */
export const isWide = (game: string): boolean => WIDE.has(game)

interface Props {
  wide: boolean
  /** The cards of the players. */
  top: ReactNode
  bottom: ReactNode
  /** The board, and what lies over it. */
  children: ReactNode
}

/** A board between its players, as large as its place allows. */
export const Table = ({ wide, top, bottom, children }: Props) => (
  <div className="game-place">
    <div className="game-table" data-wide={wide || undefined}>
      {top}
      <div className="game-board">{children}</div>
      {bottom}
    </div>
  </div>
)
