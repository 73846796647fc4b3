import { fileOf, rankOf } from '#shared/online/games'

// Where the squares of chess and checkers lie on the screen.

/** White looks from the first rank, black from the eighth; the user's toggle turns that over. */
export const isTurned = (seat: number, flip = false): boolean => (seat === 1) !== flip

/** Counted from the top left. */
export const cellXY = (square: number, turned: boolean) =>
  turned ? { x: 7 - fileOf(square), y: rankOf(square) } : { x: fileOf(square), y: 7 - rankOf(square) }

const squareAt = (x: number, y: number, turned: boolean) => (turned ? y * 8 + 7 - x : (7 - y) * 8 + x)

/** The squares row by row, as they are seen. */
export const visualOrder = (turned: boolean): number[] =>
  Array.from({ length: 64 }, (_, i) => squareAt(i % 8, Math.floor(i / 8), turned))

/** The square under the pointer. */
export function at8(board: Element, pointerX: number, pointerY: number, turned: boolean): number | undefined {
  const { left, top, width, height } = board.getBoundingClientRect()
  const x = Math.floor(((pointerX - left) * 8) / width)
  const y = Math.floor(((pointerY - top) * 8) / height)
  return x >= 0 && y >= 0 && x < 8 && y < 8 ? squareAt(x, y, turned) : undefined
}

/** The transform of a piece, which is as large as a square and lies at the top left. */
export function place(square: number, turned: boolean): string {
  const { x, y } = cellXY(square, turned)
  return `translate(${x * 100}%, ${y * 100}%)`
}
