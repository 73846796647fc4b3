import { PhoneError } from '../driver.ts'
import { type Adb, quoted } from './adb.ts'
import type { Input } from './input.ts'
import { KEY } from './scrcpy/messages.ts'

const SHORTEST_SWIPE_MS = 60

const whole = (...places: number[]): string[] => places.map((place) => String(Math.round(place)))

/** Touches and keys by commands, while no live connection runs. Each takes the phone a moment. */
export const createShellInput = (adb: Adb): Input => ({
  touch() {
    throw new PhoneError('not_ready', 'трансляция не запущена')
  },
  scroll() {},
  tap: (x, y) => adb.tell('input', 'tap', ...whole(x, y)),

  async gesture(points) {
    const [from, to] = [points[0], points.at(-1)]
    if (!from || !to) return
    const ms = points.reduce((sum, point) => sum + point.ms, 0)
    await adb.tell('input', 'swipe', ...whole(from.x, from.y, to.x, to.y, Math.max(SHORTEST_SWIPE_MS, ms)))
  },

  async text(text) {
    if (text) await adb.tell('input', 'text', quoted(text.replaceAll(' ', '%s')))
  },

  press: (keycode) => adb.tell('input', 'keyevent', String(keycode)),
  unlock: () => adb.tell('input', 'keyevent', String(KEY.WAKEUP)),
  notifications: () => adb.tell('cmd', 'statusbar', 'expand-notifications'),

  launch: (packageName) => adb.tell('monkey', '-p', packageName, '-c', 'android.intent.category.LAUNCHER', '1'),
  async launchNamed() {
    throw new PhoneError('app', 'без трансляции приложение запускается только по имени пакета (phone_app action=list)')
  },
})
