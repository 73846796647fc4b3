// What the scrcpy server understands. Numbers are big-endian; each message is written whole.

/** Android's key codes. */
export const KEY = {
  HOME: 3,
  BACK: 4,
  DPAD_UP: 19,
  DPAD_DOWN: 20,
  DPAD_LEFT: 21,
  DPAD_RIGHT: 22,
  VOLUME_UP: 24,
  VOLUME_DOWN: 25,
  POWER: 26,
  TAB: 61,
  ENTER: 66,
  DEL: 67,
  ESCAPE: 111,
  APP_SWITCH: 187,
  SLEEP: 223,
  WAKEUP: 224,
} as const

export const MOTION = { down: 0, up: 1, move: 2 } as const

const Ctl = {
  InjectKeycode: 0,
  InjectText: 1,
  InjectTouch: 2,
  InjectScroll: 3,
  BackOrScreenOn: 4,
  ExpandNotifications: 5,
  SetClipboard: 9,
  StartApp: 16,
  ResetVideo: 17,
} as const

const APP_NAME_BYTES = 255
/** The wheel's steps that the greatest number stands for. */
const SCROLL_RANGE = 16

type Action = typeof MOTION.down | typeof MOTION.up

function message(type: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  bytes[0] = type
  return bytes
}

export function keycodeMsg(action: Action, keycode: number): Buffer {
  const bytes = message(Ctl.InjectKeycode, 14)
  bytes[1] = action
  bytes.writeUInt32BE(keycode, 2)
  return bytes
}

export function textMsg(text: string): Buffer {
  const content = Buffer.from(text)
  const head = message(Ctl.InjectText, 5)
  head.writeUInt32BE(content.length, 1)
  return Buffer.concat([head, content])
}

/** A place in the picture, with the picture's size, from which the server works out the place on the screen. */
function writePlace(bytes: Buffer, offset: number, x: number, y: number, w: number, h: number) {
  bytes.writeInt32BE(Math.round(x), offset)
  bytes.writeInt32BE(Math.round(y), offset + 4)
  bytes.writeUInt16BE(w, offset + 8)
  bytes.writeUInt16BE(h, offset + 10)
}

export function touchMsg(action: number, x: number, y: number, w: number, h: number, pressure: number): Buffer {
  const bytes = message(Ctl.InjectTouch, 32)
  bytes[1] = action
  writePlace(bytes, 10, x, y, w, h)
  bytes.writeUInt16BE(Math.min(0xffff, Math.floor(pressure * 0x10000)), 22)
  return bytes
}

const scrollAmount = (steps: number): number =>
  Math.max(-0x8000, Math.min(0x7fff, Math.round((steps / SCROLL_RANGE) * 0x8000)))

export function scrollMsg(x: number, y: number, w: number, h: number, hscroll: number, vscroll: number): Buffer {
  const bytes = message(Ctl.InjectScroll, 21)
  writePlace(bytes, 1, x, y, w, h)
  bytes.writeInt16BE(scrollAmount(hscroll), 13)
  bytes.writeInt16BE(scrollAmount(vscroll), 15)
  return bytes
}

export const backOrScreenOnMsg = (action: Action): Buffer => Buffer.of(Ctl.BackOrScreenOn, action)

/** Puts the text into the clipboard and pastes it. */
export function clipboardMsg(text: string): Buffer {
  const content = Buffer.from(text)
  const head = message(Ctl.SetClipboard, 14)
  head[9] = 1
  head.writeUInt32BE(content.length, 10)
  return Buffer.concat([head, content])
}

/** A package, or "?" and what the app's name looks like. */
export function startAppMsg(name: string): Buffer {
  const content = Buffer.from(name).subarray(0, APP_NAME_BYTES)
  return Buffer.concat([Buffer.of(Ctl.StartApp, content.length), content])
}

export const notificationsMsg = (): Buffer => Buffer.of(Ctl.ExpandNotifications)

/** Asks for a key frame and the codec's configuration. */
export const resetVideoMsg = (): Buffer => Buffer.of(Ctl.ResetVideo)

/** The server types only this; anything else has to be pasted. */
export const isPlainText = (text: string): boolean => /^[ -~]*$/.test(text)
