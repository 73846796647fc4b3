import { type Aim, type Figure, printTable } from './table.ts'

export const atMostTimes = (factor: number): Aim => ({
  text: `≤ ${factor} ×`,
  reached: (ours, peer) => ours <= peer * factor,
})
export const atLeastTimes = (factor: number): Aim => ({
  text: `≥ ${factor} ×`,
  reached: (ours, peer) => ours >= peer * factor,
})
export const atMost = (most: number, unit: string): Aim => ({
  text: `≤ ${most} ${unit}`,
  reached: (ours) => ours <= most,
})
export const atLeast = (least: number, unit: string): Aim => ({
  text: `≥ ${least} ${unit}`,
  reached: (ours) => ours >= least,
})
export const atMostMore = (more: number, unit: string): Aim => ({
  text: `≤ +${more} ${unit}`,
  reached: (ours, peer) => ours <= peer + more,
})

/**
 * The whole of a benchmark program. What it starts it hands to `atEnd` to be ended, also after a failure; the last
 * comes first.
 */
export async function benchmark(measure: (atEnd: (end: () => unknown) => void) => Promise<Figure[]>): Promise<never> {
  const ends: (() => unknown)[] = []
  let code = 0
  try {
    printTable(await measure((end) => ends.unshift(end)))
  } catch (error) {
    console.error(error)
    code = 1
  }
  for (const end of ends) await end()
  process.exit(code)
}

export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN
}
export const median = (values: readonly number[]): number => percentile(values, 0.5)

/** Runs both by turns, so that whatever else the machine does meets them alike; answers the median of each. */
export async function sideBySide(
  rounds: number,
  ours: () => Promise<number>,
  theirs: () => Promise<number>,
): Promise<{ ours: number; theirs: number }> {
  const figures = { ours: [] as number[], theirs: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    figures.theirs.push(await theirs())
    figures.ours.push(await ours())
  }
  return { ours: median(figures.ours), theirs: median(figures.theirs) }
}
