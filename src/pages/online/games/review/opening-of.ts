import { type ChessState, chess } from '#shared/online/games'
import { isInBook, openingName, san } from '../notation/index.ts'
import type { Played } from './line-of.ts'

interface Begun {
  state: ChessState
  san: readonly string[]
  /** By the next move. */
  next: Map<string, Begun | null>
}

const begin = (state: ChessState, moves: readonly string[]): Begun => ({ state, san: moves, next: new Map() })

/** Null for a move that can't be made. */
function goOn({ state, san: before }: Begun, move: string): Begun | null {
  try {
    const after = chess.apply(state, chess.turn(state)!, move)
    return begin(after, [...before, san(state, move, after).replace(/[+#]/, '')])
  } catch {
    return null
  }
}

/** What games begin with, walked once: every row of a long list names its opening. */
const beginning = begin(chess.init(0), [])

export function openingOf({ game, moves, start }: Played): string {
  if (game !== 'chess' || start) return ''
  let here = beginning
  for (const move of moves) {
    if (here.san.length > 0 && !isInBook(here.san)) break
    const next = here.next.get(move) ?? goOn(here, move)
    here.next.set(move, next)
    if (!next) break
    here = next
  }
  return openingName(here.san)
}
