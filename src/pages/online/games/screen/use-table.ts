import { useState } from 'react'

interface TableState {
  /** The half-move that the user looks at; the current position when absent. */
  ply?: number
  flip?: boolean
  /** The lobby stands in the place of the panel. */
  lobby?: boolean
  /** The user has put the result away to see the board. */
  resultSeen?: boolean
}

/** How the user looks at the game on the board. Another game starts anew. */
export function useTable(game: string): [TableState, (changed: TableState) => void] {
  const [kept, keep] = useState<{ game: string; table: TableState }>({ game, table: {} })
  const table = kept.game === game ? kept.table : {}
  return [table, (changed) => keep({ game, table: { ...table, ...changed } })]
}
