import type { OnlineMatch } from '#shared/online/community'
import {
  type ChessState,
  type GameId,
  type GameResult,
  type GameState,
  gameDef,
  isGameId,
  isSeatView,
  type Seat,
} from '#shared/online/games'
import { san } from '../notation/index.ts'
import { type LocalGame, mySeat, resultOf, useGames } from '../play/index.ts'
import { type GameLine, lineOf } from '../review/line-of.ts'
import { isWide } from '../table/index.ts'

/** The game on the board, wherever it is played. */
export interface LiveGame {
  /** Differs for each game. */
  key: string
  game: GameId
  /** The user's; 0 when programs play both. */
  seat: Seat
  /** Whose view the board shows; −1 for everything. */
  pov: Seat | -1
  view: GameState
  legal: readonly string[]
  myTurn: boolean
  last: string
  result: GameResult | null
  moves: readonly string[]
  onMove(move: string): void
  /** Absent when past positions lie in unknown hands. */
  line?: GameLine
  local?: LocalGame
  match?: OnlineMatch
}

/** A past or present position as the board shows it. */
export const seenFrom = (game: GameId, state: GameState, pov: Seat | -1): GameState =>
  pov < 0 ? state : gameDef(game).view(state, pov)

/** By the position that each move led to: a game grows by one move at a time. */
const written = new WeakMap<GameState, string>()

function sanOf({ states, log }: LocalGame): string[] {
  return log.map((move, index) => {
    const after = states[index + 1]!
    const text = written.get(after) ?? san(states[index] as ChessState, move, after as ChessState)
    written.set(after, text)
    return text
  })
}

export function liveLocal(local: LocalGame): LiveGame {
  const { id, game, state, states, log, sides, thinking, end } = local
  const def = gameDef(game)
  const turn = def.turn(state)
  const own = mySeat(local)
  const myTurn = !thinking && !end && turn !== null && sides[turn].kind === 'me'
  const seat = own === -1 ? 0 : own
  // The seats of a wide table have secrets, so it is always shown from one of them.
  const pov = own !== -1 || isWide(game) ? seat : -1
  return {
    key: `l:${id}`,
    game,
    seat,
    pov,
    myTurn,
    local,
    view: seenFrom(game, state, pov),
    legal: myTurn ? def.legalMoves(state, turn) : [],
    last: log.at(-1) ?? '',
    result: resultOf(local),
    moves: log,
    onMove: (move) => useGames.getState().localMove(move),
    line: { states, san: game === 'chess' ? sanOf(local) : undefined },
  }
}

function legalOf({ game, legal, view }: OnlineMatch, seat: Seat): readonly string[] {
  if (legal) return legal
  // The rules would have to know where the other fleet lies.
  if (game === 'battleship') return []
  try {
    return gameDef(game).legalMoves(view as GameState, seat)
  } catch {
    // A view that the rules can't read is no reason to hide the board.
    return []
  }
}

export const seatOf = ({ seats }: OnlineMatch, user: number | undefined): Seat =>
  seats.findIndex((seat) => seat.user === user) === 1 ? 1 : 0

/** Nothing for a match without a position, or of a game that this version does not know. */
export function liveMatch(match: OnlineMatch, user: number | undefined): LiveGame | undefined {
  const { id, game, view, status, turn, last = '', result = null, history = [] } = match
  if (!isGameId(game) || !isSeatView(game, view)) return undefined
  const seat = seatOf(match, user)
  // A user who only looks on has neither seat.
  const myTurn = status === 'playing' && turn === seat && match.seats[seat]?.user === user
  return {
    key: `r:${id}`,
    game,
    seat,
    pov: seat,
    view,
    myTurn,
    last,
    result,
    match,
    legal: myTurn ? legalOf(match, seat) : [],
    moves: history,
    onMove: (move) => void useGames.getState().remoteMove(move),
    line: lineOf({ game, moves: history }),
  }
}

/** The user has made a move: there is a position, before the last one, in which it was the user's turn. */
export function hasMoved({ game, line, seat }: LiveGame): boolean {
  const { turn } = gameDef(game)
  return line?.states.slice(0, -1).some((state) => turn(state) === seat) ?? false
}

export type Outcome = 'win' | 'lose' | 'draw' | 'end'

export function outcomeOf({ result, local, seat }: LiveGame): Outcome | undefined {
  if (!result) return undefined
  if (result.draw) return 'draw'
  if (result.winner === null || (local && mySeat(local) === -1)) return 'end'
  return result.winner === seat ? 'win' : 'lose'
}
