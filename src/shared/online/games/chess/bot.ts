import type { Random, Seat } from '../contract.ts'
import { pick } from '../random.ts'
import { fileOf, rankOf, sq } from '../squares.ts'
import { canMove, inCheck, legal, make } from './moves.ts'
import type { ChessState } from './position.ts'

const VALUE: Readonly<Record<string, number>> = { P: 100, N: 320, B: 330, R: 500, Q: 900, K: 0 }

const MATE = 100_000

/** What standing near the middle is worth: 12 there, 0 in the corners. */
const CENTER = Array.from(
  { length: 64 },
  (_, square) => 14 - 2 * (Math.abs(3.5 - fileOf(square)) + Math.abs(3.5 - rankOf(square))),
)

/** Positions that a search may still look into. */
interface Budget {
  left: number
}

function pieceScore(piece: string, square: number): number {
  const kind = piece[1]!
  const advanced = piece[0] === 'w' ? rankOf(square) : 7 - rankOf(square)
  return VALUE[kind]! + (kind === 'P' ? 6 * advanced : 0) + ('KR'.includes(kind) ? 0 : CENTER[square]!)
}

/** For the side to move. */
function evaluate({ board, side }: ChessState): number {
  let total = 0
  for (const [square, piece] of board.entries()) {
    if (piece) total += piece[0] === side ? pieceScore(piece, square) : -pieceScore(piece, square)
  }
  return total
}

const isCapture = ({ board }: ChessState, move: string) => board[sq(move.slice(2))] !== ''

function promise({ board }: ChessState, move: string): number {
  const victim = board[sq(move.slice(2))]
  const capture = victim ? 10 * VALUE[victim[1]!]! - VALUE[board[sq(move)]![1]!]! : 0
  return capture + (move[4] === 'q' ? 800 : 0)
}

/** The most promising moves first, so that the search can leave out more of the others. */
function order(state: ChessState, moves: string[]): string[] {
  const rated = moves.map((move) => ({ move, rate: promise(state, move) }))
  return rated.sort((one, other) => other.rate - one.rate).map(({ move }) => move)
}

/** For the side to move. Looks at mate and stalemate only: repetition and the other draws play no part. */
function search(state: ChessState, depth: number, alpha: number, beta: number, budget: Budget): number {
  if (!canMove(state)) return inCheck(state) ? -MATE - depth : 0
  if (depth === 0 || --budget.left <= 0) return evaluate(state)
  let best = alpha
  for (const move of order(state, legal(state))) {
    const score = -search(make(state, move), depth - 1, -beta, -best, budget)
    if (score >= beta) return beta
    if (score > best) best = score
  }
  return best
}

/** How good the position is for the side to move. */
export function chessScore(state: ChessState, depth = 2, nodes = 8_000): number {
  if (state.result) {
    if (state.result.draw) return 0
    return state.result.winner === (state.side === 'w' ? 0 : 1) ? MATE : -MATE
  }
  return search(state, depth, -Infinity, Infinity, { left: nodes })
}

export function chessBot(state: ChessState, _seat: Seat, level: number, rnd: Random): string {
  const moves = legal(state)
  if (level <= 1) {
    const captures = moves.filter((move) => isCapture(state, move))
    return pick(captures.length > 0 && rnd() < 0.5 ? captures : moves, rnd)
  }
  const { depth, nodes, noise } =
    level >= 3 ? { depth: 3, nodes: 60_000, noise: 2 } : { depth: 2, nodes: 12_000, noise: 15 }
  const budget = { left: nodes }
  let best = { move: '', score: -Infinity }
  for (const move of order(state, moves)) {
    const score = -search(make(state, move), depth - 1, -Infinity, Infinity, budget) + rnd() * noise
    if (score > best.score) best = { move, score }
  }
  return best.move
}
