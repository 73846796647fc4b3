// The squares of chess and checkers: a1 is 0, h1 is 7, h8 is 63.

export const fileOf = (square: number) => square % 8
export const rankOf = (square: number) => Math.floor(square / 8)

export const sq = (name: string) => name.charCodeAt(0) - 97 + (name.charCodeAt(1) - 49) * 8

const SQUARES = Array.from({ length: 64 }, (_, square) => square)
const NAMES = SQUARES.map((square) => 'abcdefgh'[fileOf(square)]! + (rankOf(square) + 1))

export const sqName = (square: number) => NAMES[square]!

/** Files to the right and ranks up. */
type Offset = readonly [file: number, rank: number]

/** The square reached by an offset; −1 off the board. */
export function step(square: number, [file, rank]: Offset): number {
  const toFile = fileOf(square) + file
  const toRank = rankOf(square) + rank
  return toFile < 0 || toRank < 0 || toFile > 7 || toRank > 7 ? -1 : toRank * 8 + toFile
}

/** For each square, where the offsets lead from it. */
export const targets = (offsets: readonly Offset[]): number[][] =>
  SQUARES.map((square) => offsets.map((offset) => step(square, offset)).filter((to) => to >= 0))

/** For each square, the way to the edge in each direction; an empty one too, so that directions keep their places. */
export const rays = (directions: readonly Offset[]): number[][][] =>
  SQUARES.map((square) =>
    directions.map((direction) => {
      const ray = []
      for (let to = step(square, direction); to >= 0; to = step(to, direction)) ray.push(to)
      return ray
    }),
  )
