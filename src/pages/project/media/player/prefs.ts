import { ofApplication } from '#pages/kit/system'
import { clamp, objectOrEmpty } from '#shared/base'

export const SPEEDS: readonly number[] = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3]

export interface PlayerPrefs {
  volume: number
  muted: boolean
  rate: number
}

export function loadPrefs(): PlayerPrefs {
  const { volume, muted, rate } = objectOrEmpty(ofApplication.readJson('yelto.media.player'))
  return {
    volume: typeof volume === 'number' ? clamp(volume, 0, 1) : 1,
    muted: muted === true,
    rate: SPEEDS.find((speed) => speed === rate) ?? 1,
  }
}

export const savePrefs = (prefs: PlayerPrefs): boolean =>
  ofApplication.write('yelto.media.player', JSON.stringify(prefs))

/** The next rate in a direction; it stops at either end. */
export const nextSpeed = (rate: number, direction: number): number => SPEEDS[SPEEDS.indexOf(rate) + direction] ?? rate
