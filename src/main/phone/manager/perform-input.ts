import type { PhoneInputEvent } from '#shared/phone'
import type { PhoneDriver } from '../driver.ts'

const LONG_PRESS_MS = 800
const MOST_PRESSES = 50
/** An iPhone takes these as one text, which is as quick as a single press. */
const MOST_BACKSPACES = 200

const within = (fraction: number, size: number) => Math.min(Math.max(0, fraction * size), Math.max(0, size - 1))

async function pressKey(driver: PhoneDriver, { key, n = 1 }: PhoneInputEvent & { t: 'key' }) {
  if (key === 'delete' && n > 1 && driver.os === 'ios') return driver.text('\b'.repeat(Math.min(n, MOST_BACKSPACES)))
  for (let press = 0; press < Math.min(n, MOST_PRESSES); press++) await driver.key(key)
}

/** Does on the phone what the human did on its picture. */
export async function performInput(driver: PhoneDriver, event: PhoneInputEvent): Promise<void> {
  const { w, h } = driver.size()
  const place = ({ x, y }: { x: number; y: number }) => [within(x, w), within(y, h)] as const
  switch (event.t) {
    case 'tap':
      return driver.tap(...place(event))
    case 'double':
      return driver.doubleTap(...place(event))
    case 'long':
      return driver.longPress(...place(event), event.ms ?? LONG_PRESS_MS)
    case 'gesture':
      return driver.gesture(
        event.points.map((point) => ({ x: within(point.x, w), y: within(point.y, h), ms: point.ms })),
      )
    case 'touch':
      return driver.touch?.(event.action, ...place(event))
    case 'scroll':
      return driver.scroll?.(...place(event), event.dx, event.dy)
    case 'text':
      return driver.text(event.text)
    case 'key':
      return pressKey(driver, event)
  }
}
