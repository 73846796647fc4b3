import { rankOf, rays, sqName, step, targets } from '../squares.ts'
import { type ChessState, otherSide, type Side } from './position.ts'

// The order of the offsets is the order of the moves, on which bots and their random draws rely.
const KNIGHT = targets([[1, 2], [2, 1], [-1, 2], [-2, 1], [1, -2], [2, -1], [-1, -2], [-2, -1]]) // biome-ignore format: a table
const KING = targets([[1, 0], [-1, 0], [0, 1], [0, -1], [1, 1], [1, -1], [-1, 1], [-1, -1]]) // biome-ignore format: a table
const ROOK = rays([[1, 0], [-1, 0], [0, 1], [0, -1]]) // biome-ignore format: a table
const BISHOP = rays([[1, 1], [1, -1], [-1, 1], [-1, -1]]) // biome-ignore format: a table
const QUEEN = ROOK.map((lines, square) => [...lines, ...BISHOP[square]!])

const LEAPS: Readonly<Record<string, number[][]>> = { N: KNIGHT, K: KING }
const SLIDES: Readonly<Record<string, number[][][]>> = { B: BISHOP, R: ROOK, Q: QUEEN }

const FORWARD = { w: 1, b: -1 } as const
/** Where a pawn takes. */
const PAWN_TAKES = { w: targets([[-1, 1], [1, 1]]), b: targets([[-1, -1], [1, -1]]) } // biome-ignore format: a table
const START_RANK = { w: 1, b: 6 } as const
const LAST_RANK = { w: 7, b: 0 } as const
const PROMOTIONS = ['q', 'r', 'b', 'n']

const firstPiece = (board: readonly string[], ray: readonly number[]) => {
  for (const square of ray) if (board[square]) return board[square]
  return ''
}

/** Whether the side `by` attacks the square. */
function attacked(board: readonly string[], square: number, by: Side): boolean {
  if (square < 0) return false
  // A pawn attacks this square from where one of the other side, standing here, would take.
  if (PAWN_TAKES[otherSide(by)][square]!.some((from) => board[from] === `${by}P`)) return true
  if (KNIGHT[square]!.some((from) => board[from] === `${by}N`)) return true
  if (KING[square]!.some((from) => board[from] === `${by}K`)) return true
  const slides = (lines: number[][], kind: string) =>
    lines.some((ray) => {
      const piece = firstPiece(board, ray)
      return piece === by + kind || piece === `${by}Q`
    })
  return slides(ROOK[square]!, 'R') || slides(BISHOP[square]!, 'B')
}

const kingSq = (board: readonly string[], side: Side) => board.indexOf(`${side}K`)

export const inCheck = ({ board, side: toMove }: ChessState, side: Side = toMove) =>
  attacked(board, kingSq(board, side), otherSide(side))

function* pawnMoves({ board, side, ep }: ChessState, from: number): Generator<string> {
  const start = sqName(from)
  function* to(square: number) {
    const move = start + sqName(square)
    if (rankOf(square) !== LAST_RANK[side]) yield move
    else for (const piece of PROMOTIONS) yield move + piece
  }
  const ahead = step(from, [0, FORWARD[side]])
  if (ahead >= 0 && !board[ahead]) {
    yield* to(ahead)
    const double = step(ahead, [0, FORWARD[side]])
    if (rankOf(from) === START_RANK[side] && !board[double]) yield start + sqName(double)
  }
  for (const square of PAWN_TAKES[side][from]!) {
    if (board[square] ? board[square][0] !== side : square === ep) yield* to(square)
  }
}

function* castles({ board, side, castling }: ChessState): Generator<string> {
  const home = side === 'w' ? 4 : 60
  const enemy = otherSide(side)
  const mayPass = (square: number) => !board[square] && !attacked(board, square, enemy)
  const holds = (right: string) => castling.includes(side === 'w' ? right : right.toLowerCase())
  if (!castling || board[home] !== `${side}K` || attacked(board, home, enemy)) return
  const rook = `${side}R`
  if (holds('K') && mayPass(home + 1) && mayPass(home + 2) && board[home + 3] === rook) {
    yield sqName(home) + sqName(home + 2)
  }
  if (holds('Q') && mayPass(home - 1) && mayPass(home - 2) && !board[home - 3] && board[home - 4] === rook) {
    yield sqName(home) + sqName(home - 2)
  }
}

/** The moves of the side to move, also those that leave its king attacked. */
function* pseudo(state: ChessState): Generator<string> {
  const { board, side } = state
  for (let from = 0; from < 64; from++) {
    const piece = board[from]!
    if (piece[0] !== side) continue
    const kind = piece[1]!
    if (kind === 'P') yield* pawnMoves(state, from)
    for (const to of LEAPS[kind]?.[from] ?? []) if (board[to]![0] !== side) yield sqName(from) + sqName(to)
    for (const ray of SLIDES[kind]?.[from] ?? []) {
      for (const to of ray) {
        if (board[to]![0] !== side) yield sqName(from) + sqName(to)
        if (board[to]) break
      }
    }
    if (kind === 'K') yield* castles(state)
  }
}

/** The rights that end when something moves from or to a corner. */
const CORNER_RIGHT: Readonly<Record<number, string>> = { 0: 'Q', 7: 'K', 56: 'q', 63: 'k' }

function rightsAfter(castling: string, piece: string, from: number, to: number): string {
  if (!castling) return ''
  const lost =
    (piece === 'wK' ? 'KQ' : piece === 'bK' ? 'kq' : '') + (CORNER_RIGHT[from] ?? '') + (CORNER_RIGHT[to] ?? '')
  return lost ? [...castling].filter((right) => !lost.includes(right)).join('') : castling
}

const squareAt = (move: string, at: number) => move.charCodeAt(at) - 97 + (move.charCodeAt(at + 1) - 49) * 8

/** The position after a move, whether or not it is legal. */
export function make(state: ChessState, move: string): ChessState {
  const { side } = state
  const from = squareAt(move, 0)
  const to = squareAt(move, 2)
  const promoted = move[4]
  const board = state.board.slice()
  const piece = board[from]!
  const isPawn = piece[1] === 'P'
  const isCapture = board[to] !== '' || (isPawn && to === state.ep)
  if (isPawn && to === state.ep) board[to - 8 * FORWARD[side]] = ''
  board[to] = promoted ? side + promoted.toUpperCase() : piece
  board[from] = ''
  if (piece[1] === 'K' && Math.abs(to - from) === 2) {
    const corner = to > from ? to + 1 : to - 2
    board[(from + to) / 2] = board[corner]!
    board[corner] = ''
  }
  return {
    board,
    side: otherSide(side),
    castling: rightsAfter(state.castling, piece, from, to),
    ep: isPawn && Math.abs(to - from) === 16 ? (from + to) / 2 : -1,
    half: isPawn || isCapture ? 0 : state.half + 1,
    full: state.full + (side === 'b' ? 1 : 0),
    seen: state.seen,
    last: move,
    result: null,
  }
}

const leavesKingSafe = (state: ChessState, move: string) => !inCheck(make(state, move), state.side)

export const legal = (state: ChessState): string[] => [...pseudo(state)].filter((move) => leavesKingSafe(state, move))

/** Answers as a look-up in `legal` would, which takes thirty times longer. */
export function isLegal(state: ChessState, move: string): boolean {
  for (const possible of pseudo(state)) if (possible === move) return leavesKingSafe(state, move)
  return false
}

/** Whether there is a legal move at all: much cheaper than to list them. */
export function canMove(state: ChessState): boolean {
  for (const move of pseudo(state)) if (leavesKingSafe(state, move)) return true
  return false
}
