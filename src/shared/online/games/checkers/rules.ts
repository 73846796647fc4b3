import { type GameDef, IllegalMove, type Random, refuseOutOfTurn, type Seat } from '../contract.ts'
import { pick } from '../random.ts'
import { fileOf, rankOf } from '../squares.ts'
import { after, allMoves, type CheckersState, isKing, own } from './moves.ts'

const isDark = (square: number) => (fileOf(square) + rankOf(square)) % 2 === 0

const initial = () =>
  Array.from({ length: 64 }, (_, square) => {
    if (!isDark(square)) return ''
    return rankOf(square) < 3 ? 'w' : rankOf(square) > 4 ? 'b' : ''
  })

function evaluate({ board }: CheckersState, seat: Seat): number {
  let total = 0
  for (const [square, piece] of board.entries()) {
    if (!piece) continue
    const advanced = piece === 'w' ? rankOf(square) : 7 - rankOf(square)
    const worth = isKing(piece) ? 300 : 100 + 4 * advanced
    total += own(piece, seat) ? worth : -worth
  }
  return total
}

/** For the seat to move. */
function negamax(state: CheckersState, depth: number, alpha: number, beta: number): number {
  if (state.result) {
    if (state.result.draw) return 0
    return state.result.winner === state.next ? 10_000 : -10_000 - depth
  }
  if (depth === 0) return evaluate(state, state.next)
  let best = alpha
  for (const move of allMoves(state)) {
    const score = -negamax(after(state, move), depth - 1, -beta, -best)
    if (score >= beta) return beta
    if (score > best) best = score
  }
  return best
}

function choose(state: CheckersState, _seat: Seat, level: number, rnd: Random): string {
  const moves = allMoves(state)
  if (level <= 1) return pick(moves, rnd).text
  const depth = level >= 3 ? 5 : 3
  let best = { text: '', score: -Infinity }
  for (const move of moves) {
    const score = -negamax(after(state, move), depth - 1, -Infinity, Infinity) + rnd()
    if (score > best.score) best = { text: move.text, score }
  }
  return best.text
}

const turn = ({ result, next }: CheckersState) => (result ? null : next)

const SIDES = ['белыми (w, дамка W), идёте вверх', 'чёрными (b, дамка B), идёте вниз'] as const

export const checkers: GameDef<CheckersState, CheckersState> = {
  id: 'checkers',
  title: 'Шашки',
  players: 2,
  hidden: false,
  init: () => ({ board: initial(), next: 0, quiet: 0, last: '', result: null }),
  turn,
  legalMoves: (state, seat) => (turn(state) === seat ? allMoves(state).map(({ text }) => text) : []),
  apply(state, seat, move) {
    refuseOutOfTurn(turn(state) === seat)
    const moves = allMoves(state)
    const named = moves.find(({ text }) => text === move.trim().toLowerCase())
    if (!named) throw new IllegalMove(moves[0]?.captures ? 'Бить обязательно' : undefined)
    return after(state, named)
  },
  result: ({ result }) => result,
  view: (state) => state,
  describe({ board }, seat) {
    const rows = [8, 7, 6, 5, 4, 3, 2, 1].map(
      (rank) =>
        `${rank} ${board
          .slice(rank * 8 - 8, rank * 8)
          .map((piece) => piece || '.')
          .join(' ')}`,
    )
    return [
      `Русские шашки. Вы играете ${SIDES[seat]}. Бить обязательно.`,
      ...rows,
      '  a b c d e f g h',
      'Ход: "c3-d4", взятие цепочкой "c3:e5:c7".',
    ].join('\n')
  },
  bot: choose,
}
