/** Who plays. Every game has two seats. */
export type Seat = 0 | 1

export const otherSeat = (seat: Seat): Seat => (seat === 0 ? 1 : 0)

export interface GameResult {
  /** Null for a draw. */
  winner: Seat | null
  draw: boolean
  /** For the user, such as "Флот потоплен". */
  reason: string
}

/** Plain data: it comes back unchanged from its JSON text, so it can be stored and sent. */
export interface GameState {
  result: GameResult | null
}

/** 1 is easy, 3 is strong. */
export type BotLevel = 1 | 2 | 3

/** A number from 0 up to, but not including, 1. */
export type Random = () => number

export type GameId = 'chess' | 'checkers' | 'durak' | 'battleship' | 'gomoku' | 'tictactoe'

/** The rules of one game. They keep nothing between calls and never change the state that they are given. */
export interface GameDef<State extends GameState = GameState, View extends GameState = GameState> {
  id: GameId
  title: string
  players: 2
  /** A seat may not see the whole state: pages show it a `view`. */
  hidden: boolean
  init(seed: number): State
  /** Null when the game is over. */
  turn(state: State): Seat | null
  /** In a fixed order, on which bots and stored games rely. Empty out of turn. */
  legalMoves(state: State, seat: Seat): string[]
  /** Throws `IllegalMove`. */
  apply(state: State, seat: Seat, move: string): State
  result(state: GameState): GameResult | null
  /** What a seat may see. Any other number is an onlooker, for whom both sides stay hidden. */
  view(state: State, seat: number): View
  /** The position in words for an agent program that has to move. */
  describe(state: State, seat: Seat): string
  bot(state: State, seat: Seat, level: number, rnd: Random): string
}

export class IllegalMove extends Error {
  override name = 'IllegalMove'

  constructor(message = 'Недопустимый ход') {
    super(message)
  }
}

export function refuseOutOfTurn(isTurn: boolean) {
  if (!isTurn) throw new IllegalMove('Сейчас не ваш ход')
}

export const copyOf = <State>(state: State): State => JSON.parse(JSON.stringify(state)) as State

export const won = (winner: Seat, reason: string): GameResult => ({ winner, draw: false, reason })

export const drawn = (reason: string): GameResult => ({ winner: null, draw: true, reason })
