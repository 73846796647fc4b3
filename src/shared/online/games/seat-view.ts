import { isRecord } from '#shared/base'
import type { FieldMark } from './battleship.ts'
import type { CheckersState } from './checkers/moves.ts'
import type { ChessState } from './chess/position.ts'
import type { GameId, GameState } from './contract.ts'
import type { DurakView } from './durak.ts'
import type { GomokuState } from './gomoku.ts'
import type { TicTacToeState } from './tictactoe.ts'

/** What the boards draw: a seat's `view`. */
export interface SeatViews {
  chess: ChessState
  checkers: CheckersState
  durak: DurakView
  /** An onlooker's view has neither field. */
  battleship: GameState & { mine?: FieldMark[]; theirs?: FieldMark[] }
  gomoku: GomokuState
  tictactoe: TicTacToeState
}

type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
const oneOf =
  (...values: unknown[]): Check =>
  (value) =>
    values.includes(value)
const like =
  (pattern: RegExp): Check =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const whole =
  (least: number, most: number): Check =>
  (value) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most
const cells =
  (count: number, check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.length === count && value.every(check)
const upTo =
  (most: number, check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.length <= most && value.every(check)
const either =
  (...checks: Check[]): Check =>
  (value) =>
    checks.some((check) => check(value))
const shape =
  (members: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) && Object.entries(members).every(([name, check]) => check(value[name]))

const isSeat = oneOf(0, 1)
const result = either(oneOf(null), shape({ winner: oneOf(0, 1, null), draw: oneOf(true, false), reason: isText }))

const PACK = 36
const isCard = like(/^([6-9]|10|[JQKA])[SCDH]$/)
const hand = either(upTo(PACK, isCard), whole(0, PACK))
const field = either(oneOf(undefined), cells(100, oneOf('#', 'x', 'O', '*', '.')))

const VIEWS: Readonly<Record<GameId, Check>> = {
  chess: shape({
    board: cells(64, like(/^([wb][PNBRQK])?$/)),
    side: oneOf('w', 'b'),
    castling: isText,
    ep: whole(-1, 63),
    half: whole(0, Infinity),
    full: whole(0, Infinity),
    seen: isRecord,
    last: isText,
    result,
  }),
  checkers: shape({
    board: cells(64, oneOf('', 'w', 'b', 'W', 'B')),
    next: isSeat,
    quiet: whole(0, Infinity),
    last: isText,
    result,
  }),
  durak: shape({
    deck: whole(0, PACK),
    trumpCard: either(oneOf(null), isCard),
    trump: oneOf('S', 'C', 'D', 'H'),
    hands: cells(2, hand),
    table: upTo(PACK, shape({ attack: isCard, defense: either(oneOf(null), isCard) })),
    attacker: isSeat,
    taking: oneOf(true, false),
    limit: whole(0, PACK),
    discard: whole(0, PACK),
    result,
  }),
  battleship: shape({ mine: field, theirs: field, result }),
  gomoku: shape({ cells: cells(225, oneOf(null, 0, 1)), next: isSeat, last: whole(-1, 224), result }),
  tictactoe: shape({ cells: cells(9, oneOf(null, 0, 1)), next: isSeat, result }),
}

/** For views that come from the network, or from a newer version of the application. */
export const isSeatView = <Id extends GameId>(game: Id, view: unknown): view is SeatViews[Id] => VIEWS[game](view)
