import type { ChessState } from '#shared/online/games'
import { type GameState, gameDef, isGameId, replay, type Seat, toFen } from '#shared/online/games'
import { chessLine } from '../notation/index.ts'

export interface GameLine {
  /** The first position, and one for each move. */
  states: readonly GameState[]
  /** The moves of a chess game as players write them. */
  san?: readonly string[]
}

export interface Played {
  game: string
  moves: readonly string[]
  /** Deals cards and places ships; only a local game has one. */
  seed?: number
  /** The position from which the game went on, when it did not begin at its beginning. */
  start?: GameState
}

/** The positions of a game, up to the first move that can't be made; none when they lie in unknown hands. */
export function lineOf({ game, moves, seed, start }: Played): GameLine | undefined {
  if (!isGameId(game)) return undefined
  const def = gameDef(game)
  if (game === 'chess') return chessLine(moves, start && toFen(start as ChessState))
  if (def.hidden && seed === undefined) return undefined
  return { states: replay(def, seed ?? 0, moves, start).states }
}

/** Who made the first move: a game that was played on from somewhere may begin with Black. */
export const firstSeat = ({ game, start }: Pick<Played, 'game' | 'start'>): Seat =>
  (start && gameDef(game).turn(start)) ?? 0
