import type { TokenCounts } from '#shared/online/statistics'

/** US dollars for a million tokens. */
export interface Rates {
  input: number
  output: number
}

/** List prices; the first row that fits the model's id holds. */
const MODEL_RATES: readonly [model: RegExp, rates: Rates][] = [
  [/fable|mythos/i, { input: 10, output: 50 }],
  [/opus-4-(1|0|20)|opus-3|3-opus/i, { input: 15, output: 75 }],
  [/opus/i, { input: 5, output: 25 }],
  [/haiku-4|haiku-3-5|3-5-haiku/i, { input: 1, output: 5 }],
  [/haiku/i, { input: 0.25, output: 1.25 }],
  [/sonnet/i, { input: 3, output: 15 }],
]
const DEFAULT_RATES: Rates = { input: 3, output: 15 }
const CACHE_WRITE_MULT = 1.25
const CACHE_READ_MULT = 0.1

export const ratesFor = (model = ''): Rates => MODEL_RATES.find(([fits]) => fits.test(model))?.[1] ?? DEFAULT_RATES

export const costOf = ({ input, output, cacheCreate, cacheRead }: TokenCounts, rates: Rates): number =>
  ((input + cacheCreate * CACHE_WRITE_MULT + cacheRead * CACHE_READ_MULT) * rates.input + output * rates.output) / 1e6
