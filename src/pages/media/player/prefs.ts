import { objectOrEmpty } from '#shared/forms'
import { clamp } from '../clamp.ts'

const PREFS_KEY = 'yelto.media.player'

export const SPEEDS: readonly number[] = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3]

export interface PlayerPrefs {
  volume: number
  muted: boolean
  rate: number
}

function stored(): unknown {
  try {
    return JSON.parse(localStorage.getItem(PREFS_KEY) ?? '{}')
  } catch {
    // The defaults will do.
    return undefined
  }
}

export function loadPrefs(): PlayerPrefs {
  const { volume, muted, rate } = objectOrEmpty(stored())
  return {
    volume: typeof volume === 'number' ? clamp(volume, 0, 1) : 1,
    muted: muted === true,
    rate: SPEEDS.find((speed) => speed === rate) ?? 1,
  }
}

export function savePrefs(prefs: PlayerPrefs): void {
  try {
    localStorage.setItem(PREFS_KEY, JSON.stringify(prefs))
  } catch {
    // They still hold for this player.
  }
}

/** The next rate in a direction; it stops at either end. */
export const nextSpeed = (rate: number, direction: number): number => SPEEDS[SPEEDS.indexOf(rate) + direction] ?? rate
