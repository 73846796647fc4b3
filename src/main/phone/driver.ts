import type { PhoneFrame, PhoneKey, PhoneLink, PhoneOs, PhonePoint, PhoneTouchAction } from '#shared/phone'

/** What stops an action on a phone. */
export class PhoneError extends Error {
  /** Short and in lower case. */
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** For an agent whose phone the user has disconnected: it is not the agent's to take it up again. */
export const RELEASED =
  'человек отключил управление телефоном — спроси его, прежде чем продолжать. Подключить снова может только он, в панели «Телефон»'

/** The code of a step that is done as soon as the phone is seen again. */
export const ABSENT = 'absent'

/** The human has to do something on the phone first; the message says what. */
export class PhoneStepError extends PhoneError {
  readonly step: string

  constructor(step: string, code = 'human_step') {
    super(code, step)
    this.step = step
  }
}

export interface PhoneNode {
  role: string
  /** The visible text, in one line; empty when there is none. */
  label: string
  x: number
  y: number
  w: number
  h: number
  /** What is typed or set there, as it stands. */
  value?: string
  /** Of a switch or box; a selected tab, button or cell is true. */
  checked?: boolean
  /** Disabled. */
  off?: true
  focused?: true
  scroll?: true
  /** The developer's name for it. */
  id?: string
  /** By which agents name it; empty until a table of refs gives one. */
  ref: string
}

/** One look at a phone's screen, in touch units. */
export interface PhoneScreen {
  app: string
  w: number
  h: number
  /** In reading order. */
  nodes: PhoneNode[]
  keyboard: boolean
  /** Where the texts come from: the tree of the interface, the picture, or both. */
  via: 'ax' | 'ocr' | 'ax+ocr'
  /** The picture may hold texts, but could not be read. */
  unread?: true
}

export interface PhoneApp {
  id: string
  name: string
}

/** One phone. Places are in its touch units and lie on the screen. */
export interface PhoneDriver {
  readonly os: PhoneOs
  info(): { name: string; model?: string; osVersion?: string }
  wirelessInfo(): { ip?: string; ready: boolean }
  link(): PhoneLink | null
  /** Connected, and able to take commands. */
  ready(): boolean
  /** Zeros until it is known. */
  size(): { w: number; h: number }
  /** Rejects with a `PhoneStepError` when the human has to act. */
  connect(prefer?: PhoneLink): Promise<void>
  disconnect(): Promise<void>
  currentApp(): Promise<string>
  /** Answers the function that ends the stream. */
  stream(onFrame: (frame: PhoneFrame) => void, options: { fps: number }): Promise<() => void>
  tap(x: number, y: number): Promise<void>
  doubleTap(x: number, y: number): Promise<void>
  longPress(x: number, y: number, ms: number): Promise<void>
  gesture(points: PhonePoint[]): Promise<void>
  /** Android only. */
  touch?(action: PhoneTouchAction, x: number, y: number): Promise<void>
  scroll?(x: number, y: number, dx: number, dy: number): Promise<void>
  text(text: string): Promise<void>
  key(name: PhoneKey): Promise<void>
  /** Answers what the user should know. */
  enableWireless(): Promise<string>
  /** `scale` is the picture's pixels for one touch unit. */
  screenshot(): Promise<{ png: Buffer; scale: number }>
  /** `exact` asks for the slower tree. */
  screen(options?: { exact?: boolean }): Promise<PhoneScreen>
  apps(): Promise<PhoneApp[]>
  launch(appId: string): Promise<void>
  terminate(appId: string): Promise<void>
  openUrl(url: string): Promise<void>
}

export interface AndroidDriver extends PhoneDriver {
  readonly os: 'android'
  /** The names by which adb knows the phone now; each scan writes them. */
  serials: AndroidSerials
}

export interface AndroidSerials {
  /** By cable. */
  usb?: string
  /** Over the network. */
  tcp?: string
}

export interface IosDriver extends PhoneDriver {
  readonly os: 'ios'
  /** The program on the phone that carries out commands answers. */
  wdaAlive(timeoutMs?: number): Promise<boolean>
}

/** What is remembered about an Android phone. */
export interface AndroidPrefs {
  wireless?: boolean
  ip?: string
  port?: number
}

export interface IosPrefs {
  wireless?: boolean
  ip?: string
  /** What WebDriverAgent calls the phone on which it runs, as it was heard by cable. */
  deviceId?: string
  bundle?: string
}

/** What a driver gets from the manager; `Prefs` is what it remembers about its phone. */
export interface PhoneDriverDeps<Prefs> {
  prefs(): Prefs
  savePrefs(prefs: Prefs): void
  /** What a running connect is doing, for the user. */
  stage(text: string): void
  /** The phone was ready and no longer is, though nobody disconnected it. */
  lost(reason: string): void
}
