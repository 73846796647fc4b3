import type { GameId, GameState } from './contract.ts'
import { rng } from './random.ts'
import { gameDef } from './registry.ts'

/** Plain data, so that another thread can work it out: the strongest bots think for up to a second. */
export interface BotQuestion {
  game: GameId
  /** The whole state, not a seat's view. */
  state: GameState
  seat: number
  level: number
  seed: number
}

export const botMove = ({ game, state, seat, level, seed }: BotQuestion): string =>
  gameDef(game).bot(state, seat === 0 ? 0 : 1, level, rng(seed))
