import { battleship } from './battleship.ts'
import { checkers } from './checkers/rules.ts'
import { chess } from './chess/rules.ts'
import type { GameDef, GameId } from './contract.ts'
import { durak } from './durak.ts'
import { gomoku } from './gomoku.ts'
import { tictactoe } from './tictactoe.ts'

/** In the order in which screens list them. */
export const GAMES: Readonly<Record<GameId, GameDef>> = { chess, checkers, durak, battleship, gomoku, tictactoe }

export const isGameId = (id: unknown): id is GameId => typeof id === 'string' && Object.hasOwn(GAMES, id)

export function gameDef(id: string): GameDef {
  if (!isGameId(id)) throw new Error(`Неизвестная игра: ${id}`)
  return GAMES[id]
}
