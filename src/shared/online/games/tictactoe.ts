import {
  copyOf,
  drawn,
  type GameDef,
  type GameResult,
  type GameState,
  IllegalMove,
  otherSeat,
  refuseOutOfTurn,
  type Seat,
  won,
} from './contract.ts'
import { pick } from './random.ts'

type Cells = (Seat | null)[]

export interface TicTacToeState extends GameState {
  /** Nine cells, row by row from the top. */
  cells: Cells
  next: Seat
}

export const LINES = [
  [0, 1, 2],
  [3, 4, 5],
  [6, 7, 8],
  [0, 3, 6],
  [1, 4, 7],
  [2, 5, 8],
  [0, 4, 8],
  [2, 4, 6],
] as const

const free = (cells: Cells) => cells.flatMap((cell, i) => (cell === null ? [i] : []))

function judge(cells: Cells): GameResult | null {
  for (const [a, b, c] of LINES) {
    const seat = cells[a]!
    if (seat !== null && seat === cells[b] && seat === cells[c]) return won(seat, 'Три в ряд')
  }
  return cells.includes(null) ? null : drawn('Клетки кончились')
}

/** 10 for a win of `me`, −10 for a loss, 0 for a draw, whenever it comes. */
function minimax(cells: Cells, me: Seat, turn: Seat): number {
  const result = judge(cells)
  if (result) return result.draw ? 0 : result.winner === me ? 10 : -10
  const scores = free(cells).map((cell) => {
    cells[cell] = turn
    const score = minimax(cells, me, otherSeat(turn))
    cells[cell] = null
    return score
  })
  return turn === me ? Math.max(...scores) : Math.min(...scores)
}

export const tictactoe: GameDef<TicTacToeState, TicTacToeState> = {
  id: 'tictactoe',
  title: 'Крестики-нолики',
  players: 2,
  hidden: false,
  init: () => ({ cells: Array<null>(9).fill(null), next: 0, result: null }),
  turn: ({ result, next }) => (result ? null : next),
  legalMoves: (state, seat) => (tictactoe.turn(state) === seat ? free(state.cells).map(String) : []),
  apply(state, seat, move) {
    refuseOutOfTurn(tictactoe.turn(state) === seat)
    if (!/^[0-8]$/.test(move) || state.cells[Number(move)] !== null) throw new IllegalMove()
    const after = copyOf(state)
    after.cells[Number(move)] = seat
    after.next = otherSeat(seat)
    after.result = judge(after.cells)
    return after
  },
  result: ({ result }) => result,
  view: (state) => state,
  describe({ cells }, seat) {
    const symbols = cells.map((cell, i) => (cell === null ? i : 'XO'[cell]))
    const rows = [0, 3, 6].map((row) => symbols.slice(row, row + 3).join(' '))
    const heading = `Крестики-нолики. Вы играете за ${'XO'[seat]}. Свободные клетки обозначены номерами.`
    return [heading, ...rows].join('\n')
  },
  bot(state, seat, level, rnd) {
    const moves = tictactoe.legalMoves(state, seat)
    if (level <= 1 && rnd() < 0.6) return pick(moves, rnd)
    const scores = moves.map((move) => {
      const cells = [...state.cells]
      cells[Number(move)] = seat
      return minimax(cells, seat, otherSeat(seat))
    })
    const best = Math.max(...scores)
    if (level === 2 && rnd() < 0.2) return pick(moves, rnd)
    return pick(
      moves.filter((_, i) => scores[i] === best),
      rnd,
    )
  },
}
