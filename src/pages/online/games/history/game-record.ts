import type { BotLevel, GameId, GameState, Seat } from '#shared/online/games'
import type { GameEngine } from '../play/local-game.ts'

export type GameOutcome = 'win' | 'loss' | 'draw' | 'none'

export interface GamePlayer {
  name: string
  kind: 'me' | 'human' | 'bot' | 'ai'
  /** The community's id of a person. */
  user?: number
  /** An emoji. */
  avatar?: string
  /** Before the game. */
  elo?: number
  level?: BotLevel
  engine?: GameEngine
}

/** A finished game. */
export interface GameRecord {
  id: string
  game: GameId
  at: number
  startedAt: number
  source: 'bot' | 'ai' | 'aivai' | 'online'
  /** The user's; 0 when the user only watched. */
  seat: Seat
  /** Seat 0 first. */
  players: readonly GamePlayer[]
  outcome: GameOutcome
  winner: Seat | null
  reason: string
  moves: readonly string[]
  seed?: number
  /** The first position of a game that was played on from somewhere; the moves begin there. */
  start?: GameState
  rated: boolean
  ratingKey?: string
  /** With a hint or a move taken back. */
  helped?: boolean
  elo?: { before: number; after: number }
  /** The time control's name. */
  tc?: string
}
