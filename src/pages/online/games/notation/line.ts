import { type ChessState, chess, fromFen, START_FEN } from '#shared/online/games'
import { san } from './san.ts'

export interface ChessLine {
  /** The first position, and one for each move. */
  states: ChessState[]
  san: string[]
  /** The first move that the rules refuse. */
  bad?: number
}

/** The line walked last: a game is asked for after every move, and a long one takes longer than a frame. */
let known: { moves: readonly string[]; fen: string; line: ChessLine } | undefined

/** What the known line has in common with these moves. */
function begun(moves: readonly string[], fen: string): ChessLine {
  if (known?.fen !== fen) return { states: [fen === START_FEN ? chess.init(0) : fromFen(fen)], san: [] }
  const { line, moves: walked } = known
  const parting = line.san.findIndex((_, i) => walked[i] !== moves[i])
  const count = parting < 0 ? line.san.length : parting
  return { states: line.states.slice(0, count + 1), san: line.san.slice(0, count) }
}

/** Walks through UCI moves. */
export function chessLine(moves: readonly string[], fen = START_FEN): ChessLine {
  const line = begun(moves, fen)
  for (let i = line.san.length; i < moves.length; i++) {
    const state = line.states.at(-1)!
    try {
      const after = chess.apply(state, state.side === 'w' ? 0 : 1, moves[i]!)
      line.states.push(after)
      line.san.push(san(state, moves[i]!.trim().toLowerCase(), after))
    } catch {
      line.bad = i
      break
    }
  }
  known = { moves: [...moves], fen, line }
  return line
}
