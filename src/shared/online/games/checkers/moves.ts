import { copyOf, drawn, type GameState, otherSeat, type Seat, won } from '../contract.ts'
import { rankOf, rays, sqName } from '../squares.ts'

export interface CheckersState extends GameState {
  /** 64 cells: "w", "b" and the kings "W", "B"; an empty one is an empty text. */
  board: string[]
  next: Seat
  /** Half-moves since the last capture or man's move. */
  quiet: number
  last: string
}

export interface CheckersMove {
  text: string
  captures: boolean
  /** The piece was a king before the move. */
  byKing: boolean
  board: string[]
}

// The order of the directions is the order of the moves, on which bots and their random draws rely.
const DIAG = rays([[1, 1], [-1, 1], [1, -1], [-1, -1]]) // biome-ignore format: a table

/** The directions in which a man steps. */
const AHEAD = [
  [0, 1],
  [2, 3],
] as const
const LAST_RANK = [7, 0] as const

/** 15 moves of each side. */
const QUIET_LIMIT = 30

export const own = (piece: string, seat: Seat) => piece !== '' && piece.toLowerCase() === 'wb'[seat]
export const isKing = (piece: string) => piece === 'W' || piece === 'B'
const kingOf = (seat: Seat) => 'WB'[seat]!

const isLastRank = (square: number, seat: Seat) => rankOf(square) === LAST_RANK[seat]

interface Chain {
  path: number[]
  taken: number[]
  king: boolean
}

/** The squares of a ray up to the first piece. */
function emptyPart(board: readonly string[], ray: readonly number[]): number[] {
  const end = ray.findIndex((square) => board[square] !== '')
  return end < 0 ? [...ray] : ray.slice(0, end)
}

/**
 * The complete captures of a piece that has been lifted off the board. What it takes stays there until the end of the
 * move: it blocks the way and cannot be taken twice.
 */
function captures(board: readonly string[], seat: Seat, { path, taken, king }: Chain): Chain[] {
  const chains: Chain[] = []
  for (const ray of DIAG[path.at(-1)!]!) {
    const before = king ? emptyPart(board, ray).length : 0
    const victim = ray[before]
    if (victim === undefined || !own(board[victim]!, otherSeat(seat)) || taken.includes(victim)) continue
    const landings = emptyPart(board, ray.slice(before + 1)).slice(0, king ? undefined : 1)
    const jumps = landings.map((to) => ({
      path: [...path, to],
      taken: [...taken, victim],
      king: king || isLastRank(to, seat),
    }))
    const further = jumps.flatMap((jump) => captures(board, seat, jump))
    chains.push(...(further.length > 0 ? further : jumps))
  }
  return chains
}

function capturesFrom(board: readonly string[], from: number, seat: Seat): CheckersMove[] {
  const piece = board[from]!
  const lifted = board.with(from, '')
  return captures(lifted, seat, { path: [from], taken: [], king: isKing(piece) }).map(({ path, taken, king }) => {
    const after = [...lifted]
    for (const square of taken) after[square] = ''
    after[path.at(-1)!] = king ? kingOf(seat) : piece
    return { text: path.map(sqName).join(':'), captures: true, byKing: isKing(piece), board: after }
  })
}

function stepsFrom(board: readonly string[], from: number, seat: Seat): CheckersMove[] {
  const piece = board[from]!
  const lines = DIAG[from]!
  const squares = isKing(piece)
    ? lines.flatMap((ray) => emptyPart(board, ray))
    : AHEAD[seat].flatMap((direction) => emptyPart(board, lines[direction]!.slice(0, 1)))
  return squares.map((to) => {
    const after = board.with(from, '')
    after[to] = isLastRank(to, seat) ? kingOf(seat) : piece
    return { text: `${sqName(from)}-${sqName(to)}`, captures: false, byKing: isKing(piece), board: after }
  })
}

/** The moves of the seat to move: whoever can take has to. */
export function allMoves({ board, next }: CheckersState): CheckersMove[] {
  const squares = board.flatMap((piece, square) => (own(piece, next) ? [square] : []))
  const taking = squares.flatMap((square) => capturesFrom(board, square, next))
  return taking.length > 0 ? taking : squares.flatMap((square) => stepsFrom(board, square, next))
}

/** The position after one of `allMoves`, with its result. */
export function after(state: CheckersState, move: CheckersMove): CheckersState {
  const mover = state.next
  const reached: CheckersState = {
    board: copyOf(move.board),
    next: otherSeat(mover),
    quiet: move.captures || !move.byKing ? 0 : state.quiet + 1,
    last: move.text,
    result: null,
  }
  if (allMoves(reached).length === 0) {
    const hasPieces = reached.board.some((piece) => own(piece, reached.next))
    reached.result = won(mover, hasPieces ? 'Ходов не осталось' : 'Все шашки сбиты')
  } else if (reached.quiet >= QUIET_LIMIT) reached.result = drawn('15 ходов дамками без взятий')
  return reached
}
