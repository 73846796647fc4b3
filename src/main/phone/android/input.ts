import type { PhoneKey, PhonePoint, PhoneTouchAction } from '#shared/phone'
import { KEY } from './scrcpy/messages.ts'

/** A way in which touches and keys reach the phone. */
export interface Input {
  touch(action: PhoneTouchAction, x: number, y: number): void
  tap(x: number, y: number): Promise<void>
  gesture(points: readonly PhonePoint[]): Promise<void>
  scroll(x: number, y: number, dx: number, dy: number): void
  text(text: string): Promise<void>
  press(keycode: number): Promise<void>
  unlock(): Promise<void>
  notifications(): Promise<void>
  launch(packageName: string): Promise<void>
  /** By the name under the app's icon. */
  launchNamed(name: string): Promise<void>
}

export const KEYCODES: Partial<Record<PhoneKey, number>> = {
  home: KEY.HOME,
  back: KEY.BACK,
  recents: KEY.APP_SWITCH,
  enter: KEY.ENTER,
  delete: KEY.DEL,
  tab: KEY.TAB,
  escape: KEY.ESCAPE,
  up: KEY.DPAD_UP,
  down: KEY.DPAD_DOWN,
  left: KEY.DPAD_LEFT,
  right: KEY.DPAD_RIGHT,
  volume_up: KEY.VOLUME_UP,
  volume_down: KEY.VOLUME_DOWN,
  power: KEY.POWER,
  lock: KEY.SLEEP,
}
