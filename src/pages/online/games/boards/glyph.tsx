import type { ReactNode } from 'react'
import { type GameId, isGameId } from '#shared/online/games'
import { Disc } from './checkers-piece.tsx'
import { PieceSvg } from './chess-piece.tsx'
import { Mark } from './mark.tsx'
import { SuitSign } from './suit.tsx'
import './glyph.css'

const SEA = [...'.ss.....x..s.*.s']

const GLYPHS: Readonly<Record<GameId, ReactNode>> = {
  chess: <PieceSvg code="wN" />,
  checkers: (
    <>
      <Disc code="w" />
      <Disc code="b" />
    </>
  ),
  durak: (
    <>
      <span>
        Т<SuitSign suit="S" />
      </span>
      <span data-red="true">
        К<SuitSign suit="H" />
      </span>
    </>
  ),
  // biome-ignore lint/suspicious/noArrayIndexKey: a fixed picture
  battleship: SEA.map((mark, cell) => <i key={cell} data-mark={mark} />),
  gomoku: [0, 1, 0].map((seat, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a fixed picture
    <i key={place} data-seat={seat} />
  )),
  tictactoe: (
    <>
      <Mark c={0} />
      <Mark c={1} />
    </>
  ),
}

/** A small picture of a game, whose id may come from a stranger. Its size is the variable `--glyph`. */
export const GameGlyph = ({ id }: { id: string }) => (
  <span className="game-glyph" data-game={id} aria-hidden="true">
    {isGameId(id) ? GLYPHS[id] : <b>🎲</b>}
  </span>
)
