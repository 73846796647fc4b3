/** What every board gets. It decides nothing: it reports a move, and draws the position that comes back. */
export interface BoardProps<View = unknown> {
  /** What the user's seat may see. */
  view: View
  /** 0 or 1; anything else for an onlooker. */
  seat: number
  /** The moves that the user may make now; empty out of turn. */
  legal: readonly string[]
  myTurn: boolean
  onMove(move: string): void
  /** The move to mark as the last one, in place of the position's own. */
  last?: string
  /** Turns the board over. */
  flip?: boolean
  /** A suggested move of chess. */
  hint?: string
}
