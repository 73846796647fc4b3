import type { PhoneKey } from '#shared/phone'
import { PhoneError } from '../../driver.ts'
import type { Wda } from '../wda.ts'

type Press = (wda: Wda, size: { w: number; h: number }) => Promise<void>

const HOLD_MS = 30

/** An iPhone has few keys; the others are what a finger does at an edge of the screen. */
const PRESSES: Partial<Record<PhoneKey, Press>> = {
  home: (wda) => wda.home(),
  volume_up: (wda) => wda.pressButton('volumeUp'),
  volume_down: (wda) => wda.pressButton('volumeDown'),
  lock: (wda) => wda.lock(),
  unlock: (wda) => wda.unlock(),
  power: async (wda) => ((await wda.locked()) ? wda.unlock() : wda.lock()),
  enter: (wda) => wda.keys('\n'),
  delete: (wda) => wda.keys('\b'),
  tab: (wda) => wda.keys('\t'),
  back: (wda, { w, h }) => {
    const y = h * 0.45
    return wda.gesture(
      [
        { x: 2, y, ms: 0 },
        { x: w * 0.75, y, ms: 250 },
      ],
      HOLD_MS,
    )
  },
  recents: (wda, { w, h }) => {
    const y = h * 0.62
    const pause = { x: w / 2 + 1, y, ms: 700 }
    return wda.gesture([{ x: w / 2, y: h - 3, ms: 0 }, { x: w / 2, y, ms: 350 }, pause], HOLD_MS)
  },
  notifications: (wda, { w, h }) => {
    const x = w * 0.25
    return wda.gesture(
      [
        { x, y: 2, ms: 0 },
        { x, y: h * 0.6, ms: 300 },
      ],
      HOLD_MS,
    )
  },
}

export async function pressKey(wda: Wda, name: PhoneKey, size: { w: number; h: number }): Promise<void> {
  const press = PRESSES[name]
  if (!press) throw new PhoneError('unsupported', `на iPhone нет клавиши «${name}»`)
  await press(wda, size)
}
