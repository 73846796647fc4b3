import { setTimeout as pause } from 'node:timers/promises'
import type { PhonePoint, PhoneTouchAction } from '#shared/phone'
import type { Size } from './answers.ts'
import type { Cast } from './cast.ts'
import type { Input } from './input.ts'
import {
  backOrScreenOnMsg,
  clipboardMsg,
  isPlainText,
  KEY,
  keycodeMsg,
  MOTION,
  notificationsMsg,
  scrollMsg,
  startAppMsg,
  textMsg,
  touchMsg,
} from './scrcpy/messages.ts'

const TAP_MS = 40
/** A moving finger reports its place so often. */
const MOVE_MS = 16
/** The server takes no longer text. */
const TEXT_LENGTH = 300
/** Until the phone has pasted; what follows would overtake it. */
const PASTE_MS = 60
const SCREEN_ON_MS = 300
const UNLOCK_SWIPE_MS = 250

export interface LiveInput extends Input {
  /** Takes the finger off the screen, where a gesture is under way, and ends the connection then. */
  release(): Promise<void>
}

/** Touches and keys by the live connection, at once. `screen` is the phone's size in touch units. */
export function createLiveInput(cast: Cast, screen: () => Size): LiveInput {
  const { send, inject } = cast
  let finger: { x: number; y: number } | undefined

  function inPicture(x: number, y: number): [x: number, y: number, w: number, h: number] {
    const picture = cast.size()
    const { w, h } = screen()
    return [(x * picture.w) / w, (y * picture.h) / h, picture.w, picture.h]
  }

  function touch(action: PhoneTouchAction, x: number, y: number) {
    finger = action === 'up' ? undefined : { x, y }
    inject(touchMsg(MOTION[action], ...inPicture(x, y), action === 'up' ? 0 : 1))
  }

  async function gesture([first, ...rest]: readonly PhonePoint[]) {
    if (!first) return
    let from = first
    touch('down', first.x, first.y)
    for (const to of rest) {
      const steps = Math.max(1, Math.round(to.ms / MOVE_MS))
      for (let step = 1; step <= steps; step++) {
        const part = step / steps
        touch('move', from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part)
        if (to.ms) await pause(to.ms / steps)
      }
      from = to
    }
    touch('up', from.x, from.y)
  }

  async function press(keycode: number) {
    inject(keycodeMsg(MOTION.down, keycode))
    inject(keycodeMsg(MOTION.up, keycode))
  }

  return {
    async release() {
      if (!finger || cast.ended.aborted) return
      touch('up', finger.x, finger.y)
      await cast.finish()
    },

    touch,
    gesture,
    press,

    async tap(x, y) {
      touch('down', x, y)
      await pause(TAP_MS)
      touch('up', x, y)
    },

    scroll: (x, y, dx, dy) => inject(scrollMsg(...inPicture(x, y), dx, dy)),

    async text(text) {
      for (const part of text.split(/(\r\n|\r|\n)/)) {
        if (/[\r\n]/.test(part)) await press(KEY.ENTER)
        else if (isPlainText(part)) {
          for (let start = 0; start < part.length; start += TEXT_LENGTH) {
            inject(textMsg(part.slice(start, start + TEXT_LENGTH)))
          }
        } else {
          inject(clipboardMsg(part))
          await pause(PASTE_MS)
        }
      }
    },

    async unlock() {
      inject(backOrScreenOnMsg(MOTION.down))
      inject(backOrScreenOnMsg(MOTION.up))
      await pause(SCREEN_ON_MS)
      const { w, h } = screen()
      await gesture([
        { x: w / 2, y: h * 0.85, ms: 0 },
        { x: w / 2, y: h * 0.3, ms: UNLOCK_SWIPE_MS },
      ])
    },

    notifications: async () => send(notificationsMsg()),
    launch: async (packageName) => send(startAppMsg(packageName)),
    launchNamed: async (name) => send(startAppMsg(`?${name}`)),
  }
}
