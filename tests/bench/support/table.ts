/** What a figure has to reach, in terms of its peer's. */
export interface Aim {
  text: string
  reached(ours: number, peer: number): boolean
}

/** One line of the table. */
export interface Figure {
  what: string
  unit: string
  ours: number
  /** Whose figure `theirs` is. */
  peer?: string
  theirs?: number
  aim?: Aim
}

/** Wide enough for all figures, so that the tables of all programs stand one under the other as one. */
const COLUMNS = { what: 52, ours: 16, peer: 38, ratio: 6, aim: 10, '': 7 }

const amount = (value: number | undefined, unit: string) => {
  if (value === undefined) return ''
  const digits = value < 10 ? 2 : value < 100 ? 1 : 0
  return `${value.toFixed(digits)} ${unit}`
}

const rowOf = ({ what, unit, ours, peer, theirs, aim }: Figure): string[] => [
  what,
  amount(ours, unit),
  peer ? `${peer} ${amount(theirs, unit)}` : '',
  theirs === undefined ? '' : (ours / theirs).toFixed(2),
  aim?.text ?? '',
  aim ? (aim.reached(ours, theirs ?? Number.NaN) ? 'reached' : 'MISSED') : '',
]

export function printTable(figures: readonly Figure[]): void {
  const widths = Object.values(COLUMNS)
  for (const [what = '', ...cells] of [Object.keys(COLUMNS), ...figures.map(rowOf)]) {
    const rest = cells.map((cell, at) => cell.padStart(widths[at + 1]!))
    console.log([what.padEnd(widths[0]!), ...rest].join('  ').trimEnd())
  }
}
