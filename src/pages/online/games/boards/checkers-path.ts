// A move of checkers is entered square by square.

const squaresOf = (move: string) => move.split(/[-:]/)

const begins = (move: string, path: readonly string[]) => {
  const squares = squaresOf(move)
  return path.every((name, i) => squares[i] === name)
}

/** The squares that can follow; with an empty path those at which a move starts. */
export const nextSquares = (legal: readonly string[], path: readonly string[]): string[] =>
  legal.filter((move) => begins(move, path)).flatMap((move) => squaresOf(move)[path.length] ?? [])

interface Entered {
  path: string[]
  /** The move is complete. */
  move?: string
}

export function enterSquare(legal: readonly string[], path: readonly string[], square: string): Entered {
  if (path.length > 0 && nextSquares(legal, path).includes(square)) {
    const longer = [...path, square]
    const whole = nextSquares(legal, longer).length === 0 && legal.find((move) => begins(move, longer))
    return whole ? { path: [], move: whole } : { path: longer }
  }
  return { path: nextSquares(legal, []).includes(square) && square !== path[0] ? [square] : [] }
}
