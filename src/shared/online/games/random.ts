import type { Random } from './contract.ts'

/**
 * The Mulberry32 generator. Stored games are dealt again from their seed, so neither this nor the order in which the
 * rules draw from it may ever change.
 */
export function rng(seed: number): Random {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let t = Math.imul(state ^ (state >>> 15), state | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32
  }
}

export function shuffle<T>(list: readonly T[], rnd: Random): T[] {
  const shuffled = [...list]
  for (let i = shuffled.length - 1; i > 0; i--) {
    const j = Math.floor(rnd() * (i + 1))
    ;[shuffled[i], shuffled[j]] = [shuffled[j]!, shuffled[i]!]
  }
  return shuffled
}

export const pick = <T>(list: readonly T[], rnd: Random): T => list[Math.floor(rnd() * list.length)]!
