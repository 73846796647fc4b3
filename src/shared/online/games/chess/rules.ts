import { drawn, type GameDef, type GameResult, IllegalMove, refuseOutOfTurn, type Seat, won } from '../contract.ts'
import { sqName } from '../squares.ts'
import { chessBot } from './bot.ts'
import { canMove, inCheck, isLegal, legal, make } from './moves.ts'
import { type ChessState, fromFen, key, START_FEN, toFen } from './position.ts'

const NAMES: Readonly<Record<string, string>> = {
  P: 'пешка',
  N: 'конь',
  B: 'слон',
  R: 'ладья',
  Q: 'ферзь',
  K: 'король',
}

/** Half-moves without a capture or a pawn's move. */
const QUIET_LIMIT = 100

/** A lone bishop or knight can't mate. */
function insufficient(board: readonly string[]): boolean {
  const others = board.filter((piece) => piece && piece[1] !== 'K')
  return others.length === 0 || (others.length === 1 && 'BN'.includes(others[0]![1]!))
}

function resultOf(state: ChessState, times: number): GameResult | null {
  if (!canMove(state)) return inCheck(state) ? won(state.side === 'w' ? 1 : 0, 'Мат') : drawn('Пат')
  if (state.half >= QUIET_LIMIT) return drawn('Правило 50 ходов')
  if (times >= 3) return drawn('Троекратное повторение')
  return insufficient(state.board) ? drawn('Недостаточно материала') : null
}

/** Counts the position just reached and decides whether the game has ended. */
function finish(state: ChessState): ChessState {
  const position = key(state)
  const times = (state.seen[position] ?? 0) + 1
  return { ...state, seen: { ...state.seen, [position]: times }, result: resultOf(state, times) }
}

const pieces = (board: readonly string[], side: string) =>
  board.flatMap((piece, square) => (piece[0] === side ? [`${NAMES[piece[1]!]} ${sqName(square)}`] : [])).join(', ')

const turn = ({ result, side }: ChessState): Seat | null => (result ? null : side === 'w' ? 0 : 1)

export const chess: GameDef<ChessState, ChessState> = {
  id: 'chess',
  title: 'Шахматы',
  players: 2,
  hidden: false,
  init: () => fromFen(START_FEN),
  turn,
  legalMoves: (state, seat) => (turn(state) === seat ? legal(state) : []),
  apply(state, seat, move) {
    refuseOutOfTurn(turn(state) === seat)
    const uci = move.trim().toLowerCase()
    if (!isLegal(state, uci)) throw new IllegalMove()
    return finish(make(state, uci))
  },
  result: ({ result }) => result,
  view: (state) => state,
  describe: (state, seat) =>
    [
      `Шахматы. Вы играете ${seat === 0 ? 'белыми' : 'чёрными'}. FEN: ${toFen(state)}`,
      `Белые: ${pieces(state.board, 'w')}.`,
      `Чёрные: ${pieces(state.board, 'b')}.`,
      inCheck(state) && 'Вам шах.',
      state.last && `Последний ход соперника: ${state.last}.`,
      'Ход записывается в UCI: e2e4, превращение — e7e8q.',
    ]
      .filter(Boolean)
      .join('\n'),
  bot: chessBot,
}
