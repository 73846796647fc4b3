import { useState } from 'react'
import { fileOf, rankOf } from '#shared/online/games'

// Which piece of a position is which one of the position before: only so can pieces slide.

interface Piece {
  id: number
  code: string
  square: number
}

export interface Tracked {
  key: string
  board: readonly string[]
  /** 0 on an empty square. */
  ids: readonly number[]
  /** What left the board with the last change. */
  gone: readonly Piece[]
  /** The highest id so far. */
  next: number
}

type ColourOf = (code: string) => string

export const boardKey = (board: readonly string[]): string => board.map((code) => code || '.').join()

const distance = (one: number, other: number) =>
  Math.abs(fileOf(one) - fileOf(other)) + Math.abs(rankOf(one) - rankOf(other))

export function track(previous: Tracked | undefined, board: readonly string[], colourOf: ColourOf): Tracked {
  const key = boardKey(board)
  if (previous?.key === key) return previous
  let next = previous?.next ?? 0
  const ids = board.map((code, square) => (code && previous?.board[square] === code ? previous.ids[square]! : 0))
  const fresh = () => board.flatMap((code, square) => (code && !ids[square] ? [square] : []))
  let gone = (previous?.board ?? []).flatMap((code, square) =>
    code && !ids[square] ? [{ id: previous!.ids[square]!, code, square }] : [],
  )

  const adopt = (isSame: (code: string, before: string) => boolean) => {
    for (const square of fresh()) {
      const [nearest] = gone
        .filter(({ code }) => isSame(board[square]!, code))
        .sort((one, other) => distance(one.square, square) - distance(other.square, square))
      if (!nearest) continue
      ids[square] = nearest.id
      gone = gone.filter((piece) => piece !== nearest)
    }
  }
  adopt((code, before) => code === before)
  // A promoted pawn or a crowned man.
  adopt((code, before) => colourOf(code) === colourOf(before))
  for (const square of fresh()) ids[square] = ++next
  return { key, board, ids, gone, next }
}

/** Each board keeps a record of its own. */
export function useTracked(board: readonly string[], colourOf: ColourOf): Tracked {
  const [kept, keep] = useState(() => track(undefined, board, colourOf))
  const current = track(kept, board, colourOf)
  if (current !== kept) keep(current)
  return current
}
