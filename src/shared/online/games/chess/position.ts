import type { GameState } from '../contract.ts'
import { sq, sqName } from '../squares.ts'

export type Side = 'w' | 'b'

export interface ChessState extends GameState {
  /** 64 piece codes such as "wP"; an empty square is an empty text. */
  board: string[]
  side: Side
  /** The rights still held, as in FEN; empty when none is left. */
  castling: string
  /** The square passed over by the double step just made, whether or not it can be taken there; else −1. */
  ep: number
  /** Half-moves since the last capture or pawn move. */
  half: number
  full: number
  /** How often each position has occurred, by its `key`. */
  seen: Record<string, number>
  /** The last move in UCI; empty before the first. */
  last: string
}

export const START_FEN = 'rnbqkbnr/pppppppp/8/8/8/8/PPPPPPPP/RNBQKBNR w KQkq - 0 1'

export const otherSide = (side: Side): Side => (side === 'w' ? 'b' : 'w')

/** Trusts its text: only positions that we wrote are read. */
export function fromFen(fen: string): ChessState {
  const [placement = '', side = 'w', castling = '-', ep = '-', half = '0', full = '1'] = fen.trim().split(/\s+/)
  const ranks = placement.split('/').map((row) =>
    [...row].flatMap((sign) => {
      if (/\d/.test(sign)) return Array<string>(Number(sign)).fill('')
      return [(sign === sign.toUpperCase() ? 'w' : 'b') + sign.toUpperCase()]
    }),
  )
  const state: ChessState = {
    board: ranks.reverse().flat(),
    side: side as Side,
    castling: castling === '-' ? '' : castling,
    ep: ep === '-' ? -1 : sq(ep),
    half: Number(half),
    full: Number(full),
    seen: {},
    last: '',
    result: null,
  }
  state.seen[key(state)] = 1
  return state
}

const sign = (piece: string) => (piece[0] === 'w' ? piece[1]! : piece[1]!.toLowerCase())

/** What counts as the same position when it is repeated. */
export function key({ board, side, castling, ep }: ChessState): string {
  const rows = []
  for (let first = 56; first >= 0; first -= 8) {
    let row = ''
    let empty = 0
    for (const piece of board.slice(first, first + 8)) {
      if (!piece) empty++
      else {
        row += (empty || '') + sign(piece)
        empty = 0
      }
    }
    rows.push(row + (empty || ''))
  }
  return `${rows.join('/')} ${side} ${castling || '-'} ${ep < 0 ? '-' : sqName(ep)}`
}

export const toFen = (state: ChessState) => `${key(state)} ${state.half} ${state.full}`
