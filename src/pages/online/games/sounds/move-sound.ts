import type { CheckersState, ChessState, GameState } from '#shared/online/games'
import { san } from '../notation/index.ts'
import { type GameSound, playSound } from './synth.ts'

const pieces = (state: GameState) => (state as CheckersState).board.filter(Boolean).length

/** Only chess and checkers have pieces to take. */
export function soundOfMove(game: string, before: GameState, after: GameState, move: string): GameSound {
  if (game === 'chess') {
    const text = san(before as ChessState, move)
    return /[+#]/.test(text) ? 'check' : text.includes('x') ? 'capture' : 'move'
  }
  return game === 'checkers' && pieces(after) < pieces(before) ? 'capture' : 'move'
}

export const moveSound = (game: string, before: GameState, after: GameState, move: string): void =>
  playSound(soundOfMove(game, before, after, move))
