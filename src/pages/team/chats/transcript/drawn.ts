import type { ChatTurn } from '#shared/programs/chats'
import { groupItems } from './groups.ts'

// A long chat opens with its end only, and what lies before is drawn as the reader comes near it.

/** About a window's worth. Steps are taken until a whole window lies ready above the reader. */
const STEP_ROWS = 30

/** The first row that is drawn. */
interface Start {
  turnId: string
  row: number
}

/** A start whose turn has been dropped from the view lies before all the others. */
export function placeOf(turns: readonly ChatTurn[], start: Start): { turn: number; row: number } {
  const turn = turns.findIndex(({ id }) => id === start.turnId)
  return turn < 0 ? { turn: 0, row: 0 } : { turn, row: start.row }
}

/** One step before a start, or before the end of a chat with turns; the same start when nothing lies before it. */
export function stepBack(turns: readonly ChatTurn[], start?: Start): Start {
  let { turn, row } = start ? placeOf(turns, start) : { turn: turns.length, row: 0 }
  if (start && turn === 0 && row === 0) return start
  let wanted = STEP_ROWS
  while (turn > 0 && row < wanted) {
    // The user's message counts as a row.
    wanted -= row + 1
    turn--
    row = groupItems(turns[turn]!.items).length
  }
  return { turnId: turns[turn]!.id, row: Math.max(0, row - wanted) }
}
