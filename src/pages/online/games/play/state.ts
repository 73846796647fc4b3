import type { BotLevel, GameId } from '#shared/online/games'
import type { GameEngine, LocalGame } from './local-game.ts'

export type GameMode = 'bot' | 'ai' | 'aivai' | 'people'
export type GamesTab = 'play' | 'history' | 'rating'

/** What views set themselves. */
export interface GamesSetup {
  game: GameId
  /** Who the opponent is: the bot, an agent program or a person; "aivai" is two programs that the user watches. */
  mode: GameMode
  level: BotLevel
  engine: GameEngine
  /** The id of a character. */
  persona: string
  /** A place in `TIME_CONTROLS`. */
  tc: number
  tab: GamesTab
  /** The record that is being looked through. */
  reviewId: string | null
  /** Stands until the user clicks it away. */
  error: string
}

export interface GamesState extends GamesSetup {
  local: LocalGame | null
  /** The online match that is shown; there is never a local game beside it. */
  remoteId: string | null
  /** How many places of this window show the game. */
  views: number
}

export interface GamesAccess {
  get(): GamesState
  set(changed: Partial<GamesState>): void
}

export const FIRST_STATE: GamesState = {
  game: 'chess',
  mode: 'bot',
  level: 2,
  engine: 'claude',
  persona: 'calm',
  tc: 1,
  tab: 'play',
  reviewId: null,
  error: '',
  local: null,
  remoteId: null,
  views: 0,
}
