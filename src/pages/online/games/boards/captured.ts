/** What each colour starts with, in the order shown. */
const START = [
  ['Q', 1],
  ['R', 2],
  ['B', 2],
  ['N', 2],
  ['P', 8],
] as const

const VALUE: Readonly<Record<string, number>> = { P: 1, N: 3, B: 3, R: 5, Q: 9 }

/** The pieces that white and black have taken, and by how much white is ahead. */
export function chessCaptured(board: readonly string[]): { w: string[]; b: string[]; diff: number } {
  const missing = (side: string) =>
    START.flatMap(([kind, count]) => {
      const left = board.filter((code) => code === side + kind).length
      return Array<string>(Math.max(0, count - left)).fill(side + kind)
    })
  const diff = board.reduce((sum, code) => sum + (VALUE[code[1]!] ?? 0) * (code[0] === 'w' ? 1 : -1), 0)
  return { w: missing('b'), b: missing('w'), diff }
}
