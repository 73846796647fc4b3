import { type CheckersState, type ChessState, type GomokuState, otherSeat, type Seat } from '#shared/online/games'
import { askChessScore } from '../bots/index.ts'
import type { LocalGame } from './local-game.ts'

/** From here on a level game counts as one that nobody will win. */
const LONG_GAME = 30
/** Hundredths of a pawn. */
const LOSING = -150
const LEVEL = 50
/** Of the 225 places. */
const CROWDED = 120

/** Whether the program that plays the seat agrees to a draw. */
export async function botTakesDraw({ game, state, log }: LocalGame, seat: Seat): Promise<boolean> {
  const isLong = log.length >= LONG_GAME
  switch (game) {
    case 'chess': {
      const position = state as ChessState
      const forMover = await askChessScore(position, 2, 6_000)
      const score = seat === (position.side === 'w' ? 0 : 1) ? forMover : -forMover
      return score < LOSING || (isLong && score < LEVEL)
    }
    case 'checkers': {
      const { board } = state as CheckersState
      const piecesOf = (side: Seat) => board.filter((piece) => piece.toLowerCase() === 'wb'[side]).length
      const lead = piecesOf(seat) - piecesOf(otherSeat(seat))
      return lead < 0 || (isLong && lead === 0)
    }
    case 'tictactoe':
      return true
    case 'gomoku':
      return (state as GomokuState).cells.filter((cell) => cell !== null).length > CROWDED
    default:
      return false
  }
}
