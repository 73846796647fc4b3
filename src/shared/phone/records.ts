export type PhoneOs = 'android' | 'ios'
export type PhoneLink = 'usb' | 'wifi'

export interface PhoneDevice {
  /** Android: the phone's serial number; iPhone: its UDID. */
  id: string
  os: PhoneOs
  name: string
  model?: string
  osVersion?: string
  /** The ways in which the last scan saw the phone. */
  links: PhoneLink[]
  /** How the phone is connected now. */
  via: PhoneLink | null
  state: 'off' | 'connecting' | 'ready' | 'human' | 'error'
  /** What a running connect is doing. */
  stage?: string
  /** What the human has to do on the phone. */
  step?: string
  error?: string
  /** In the driver's touch units: pixels on Android, points on an iPhone. */
  screen?: { w: number; h: number }
  /** The app in front: its package name or bundle id. */
  app?: string
  /** The phone can be reached without a cable. */
  wireless: boolean
  ip?: string
  /** The user has let go of it: nothing connects it again but his own request. */
  released?: true
  /** An agent works on it. */
  agent?: true
}

export interface PhoneState {
  /** In the order in which they were first seen. */
  devices: PhoneDevice[]
  /** Hints of the last scan. */
  notes: string[]
  /** The names of phones that were connected and have vanished; they connect again when they are back. */
  lost?: string[]
  /** While a scan downloads adb. */
  download: { tool: 'adb'; pct: number } | null
}

/** One input of the human. `x` and `y` are fractions of the frame. */
export type PhoneInputEvent =
  | { t: 'tap' | 'double'; x: number; y: number }
  | { t: 'long'; x: number; y: number; ms?: number }
  /** `ms` counts from the point before; it is 0 for the first. */
  | { t: 'gesture'; points: PhonePoint[] }
  | { t: 'touch'; action: PhoneTouchAction; x: number; y: number }
  /** In notches of the wheel; up is positive. */
  | { t: 'scroll'; x: number; y: number; dx: number; dy: number }
  | { t: 'text'; text: string }
  | { t: 'key'; key: PhoneKey; n?: number }

export type PhoneTouchAction = 'down' | 'move' | 'up'

export interface PhonePoint {
  x: number
  y: number
  ms: number
}

export const KEYS = [
  ...(['home', 'back', 'recents', 'enter', 'delete', 'tab', 'escape', 'up', 'down', 'left', 'right'] as const),
  ...(['volume_up', 'volume_down', 'power', 'lock', 'unlock', 'notifications'] as const),
]

export type PhoneKey = (typeof KEYS)[number]

/** Presses of these that wait are merged into one with a count. */
export const REPEATABLE: ReadonlySet<PhoneKey> = new Set([
  ...(['delete', 'up', 'down', 'left', 'right'] as const),
  ...(['volume_up', 'volume_down', 'tab', 'enter'] as const),
])

export interface PhoneHumanRequest {
  id: string
  deviceId: string
  /** The agent's words. */
  reason: string
  /** Only in the event that closes the request. */
  done?: true
}

export type PhoneFrame =
  | {
      kind: 'h264'
      data: Uint8Array
      /** A key frame. */
      key: boolean
      pts: number
      /** SPS and PPS, with the first frame after the encoder's settings changed and the first of each stream. */
      config?: Uint8Array
    }
  | { kind: 'jpeg'; data: Uint8Array }

/** What an agent has just done, for the pages to mark. */
export interface PhoneAgentTouch {
  deviceId: string
  kind: 'tap' | 'long' | 'type' | 'key' | 'swipe'
  x?: number
  y?: number
  x2?: number
  y2?: number
  label?: string
}

/** How many inputs of the human still wait for the phone. */
export interface PhoneBusy {
  deviceId: string
  pending: number
}
