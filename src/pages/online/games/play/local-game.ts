import { type BotLevel, type GameId, type GameResult, type GameState, gameDef, type Seat } from '#shared/online/games'
import { HARNESS_CAPS, type ProgramWith } from '#shared/programs/harness'

export type GameEngine = ProgramWith<'oneShot'>

export type PlayerSide =
  | { kind: 'me' }
  | { kind: 'bot'; level: BotLevel }
  /** The persona is the character in words. */
  | { kind: 'ai'; engine: GameEngine; persona: string }

export type Sides = readonly [PlayerSide, PlayerSide]

/** A game that this page runs itself. Every change makes a new record, so a kept one tells whether anything happened. */
export interface LocalGame {
  id: number
  game: GameId
  /** Cards and ships are dealt from it. */
  seed: number
  /** The position from which the user plays on; without it the game began as its seed dealt it. */
  start?: GameState
  state: GameState
  /** Every position from the first to `state`. */
  states: readonly GameState[]
  sides: Sides
  log: readonly string[]
  /** A program computes its move. */
  thinking: boolean
  /** Two agent programs wait until somebody watches them. */
  unwatched?: boolean
  startedAt: number
  hints: number
  takebacks: number
  /** How the players ended the game themselves; it holds over the rules' result. */
  end?: GameResult
  /** The last remark of an agent program, and its seat. */
  say?: string
  sayBy?: Seat
  /** Why a draw was refused, or why the bot moved for the agent program. */
  note?: string
  /** A move suggested to the user. */
  hint?: string
  /** How many moves were played when the user's offer of a draw was last refused. */
  drawAt?: number
}

/** By bot level, from 1. */
export const LEVELS = ['', 'Лёгкий', 'Средний', 'Сильный'] as const

/** Hidden cards and ships allow neither. */
export const DRAWABLE: ReadonlySet<string> = new Set<GameId>(['chess', 'checkers', 'gomoku', 'tictactoe'])
export const UNDOABLE: ReadonlySet<string> = new Set(DRAWABLE)

/** −1 when programs play both seats. */
export const mySeat = ({ sides }: LocalGame) => sides.findIndex(({ kind }) => kind === 'me') as Seat | -1

export const resultOf = ({ end, game, state }: LocalGame): GameResult | null => end ?? gameDef(game).result(state)

export function sideName(side: PlayerSide): string {
  if (side.kind === 'me') return 'Вы'
  if (side.kind === 'bot') return 'Бот'
  return HARNESS_CAPS[side.engine].label
}

export function newGame(id: number, game: GameId, sides: Sides, start?: GameState): LocalGame {
  const startedAt = Date.now()
  const seed = startedAt % 2 ** 31
  const state = start ?? gameDef(game).init(seed)
  const counts = { hints: 0, takebacks: 0 }
  return { id, game, seed, start, state, states: [state], sides, log: [], thinking: false, startedAt, ...counts }
}

/** Whatever was said about the position before. */
const UNSAID = { say: undefined, sayBy: undefined, note: undefined, hint: undefined }

/** Throws when the rules refuse the move. */
export function played(local: LocalGame, seat: Seat, move: string): LocalGame {
  const state = gameDef(local.game).apply(local.state, seat, move)
  const states = [...local.states, state]
  return { ...local, ...UNSAID, state, states, log: [...local.log, move], thinking: false }
}

/** Back to where the user made the last move; undefined when there was none. */
export function takenBack(local: LocalGame): LocalGame | undefined {
  const { game, states, log } = local
  const { turn } = gameDef(game)
  const seat = mySeat(local)
  const last = states.slice(0, log.length).findLastIndex((state) => turn(state) === seat)
  if (last < 0) return undefined
  return {
    ...local,
    ...UNSAID,
    state: states[last]!,
    states: states.slice(0, last + 1),
    log: log.slice(0, last),
    thinking: false,
    drawAt: undefined,
    takebacks: local.takebacks + 1,
  }
}
