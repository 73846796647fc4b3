import { type ChessState, chess, fileOf, inCheck, legal, rankOf, type Seat, sq, sqName } from '#shared/online/games'

const seatToMove = ({ side }: ChessState): Seat => (side === 'w' ? 0 : 1)

function pawnMove({ board, ep }: ChessState, from: number, to: number, promotion = ''): string {
  const capture = board[to] || to === ep ? `${sqName(from)[0]}x` : ''
  return capture + sqName(to) + (promotion && `=${promotion.toUpperCase()}`)
}

/** Names the square where it starts, as far as another piece of its kind could make the same move. */
function pieceMove(state: ChessState, from: number, to: number): string {
  const piece = state.board[from]!
  const rivals = legal(state)
    .filter((move) => sq(move.slice(2)) === to)
    .map(sq)
    .filter((square) => square !== from && state.board[square] === piece)
  const [file, rank] = sqName(from)
  const isAloneOn = (line: (square: number) => number) => rivals.every((square) => line(square) !== line(from))
  const start = rivals.length === 0 ? '' : isAloneOn(fileOf) ? file : isAloneOn(rankOf) ? rank : sqName(from)
  return piece[1]! + start + (state.board[to] && 'x') + sqName(to)
}

function moveText(state: ChessState, move: string): string {
  const from = sq(move)
  const to = sq(move.slice(2))
  const kind = state.board[from]![1]
  if (kind === 'K' && Math.abs(to - from) === 2) return to > from ? 'O-O' : 'O-O-O'
  return kind === 'P' ? pawnMove(state, from, to, move[4]) : pieceMove(state, from, to)
}

function positionAfter(state: ChessState, move: string): ChessState | undefined {
  try {
    return chess.apply(state, seatToMove(state), move)
  } catch {
    return undefined // not a legal move: it is only written down
  }
}

function checkMark(after: ChessState | undefined): string {
  if (!after) return ''
  return after.result?.reason === 'Мат' ? '#' : inCheck(after) ? '+' : ''
}

/** A UCI move as chess players write it: Nbd2, exd5, O-O+. Whoever knows the position after it spares the work. */
export const san = (state: ChessState, move: string, after = positionAfter(state, move)): string =>
  state.board[sq(move)] ? moveText(state, move) + checkMark(after) : move
