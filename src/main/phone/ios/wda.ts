import { request as httpRequest, type IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { createPacer, parseJson } from '#main/base/timing'
import { isRecord, messageOf, sharedRun, textOrEmpty } from '#shared/base'
import type { PhonePoint } from '#shared/phone'
import { bytesUpTo } from '#shared/platform'
import { SocketAgent } from './socket-agent.ts'

/** Where WebDriverAgent listens on the phone. */
export const WDA_PORT = 8100
export const MJPEG_PORT = 9100

/** The home screen. */
export const SPRINGBOARD = 'com.apple.springboard'

const MESSAGE_LENGTH = 300
const SHUT_DOWN_MS = 3000
/** Four times the largest screenshot. */
const ANSWER_BYTES = 128 * 1024 * 1024
/** A multiple of four characters, so that each piece of base64 decodes by itself. */
const BASE64_PIECE = 400_000

type Fields = Record<string, unknown>

class WdaError extends Error {
  /** "timeout", "unreachable" or WebDriverAgent's own name for the error. */
  readonly code?: string

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

const recordOf = (value: unknown): Fields => (isRecord(value) ? value : {})
const numberOf = (value: unknown, otherwise = 0): number => Number(value ?? otherwise) || otherwise

/** Nearer than a tenth of a point no finger gets. */
const r1 = (place: number): number => Math.round(place * 10) / 10

const move = (x: number, y: number, duration = 0) => ({ type: 'pointerMove', duration, x: r1(x), y: r1(y) })
const rest = (duration: number) => ({ type: 'pause', duration })
const DOWN = { type: 'pointerDown', button: 0 }
const UP = { type: 'pointerUp', button: 0 }

const finger = (actions: object[]) => ({
  actions: [{ type: 'pointer', id: 'finger1', parameters: { pointerType: 'touch' }, actions }],
})

const sessionLost = (error: unknown): boolean =>
  error instanceof WdaError && /invalid session|session.*not exist/is.test(`${error.code} ${error.message}`)

/** WebDriverAgent breaks base64 into lines, which makes decoding a large picture at once slow. */
async function decodeBase64(text: string): Promise<Buffer> {
  const pacer = createPacer()
  const pieces: Buffer[] = []
  let left = ''
  for (let at = 0; at < text.length; at += BASE64_PIECE) {
    const clean = left + text.slice(at, at + BASE64_PIECE).replace(/\s+/g, '')
    const whole = clean.length - (clean.length % 4)
    pieces.push(Buffer.from(clean.slice(0, whole), 'base64'))
    left = clean.slice(whole)
    if (pacer.due()) await pacer.rest()
  }
  return Buffer.concat([...pieces, Buffer.from(left, 'base64')])
}

/** The client of the WebDriverAgent on one phone. Places are points of its screen, which go out to the tenth. */
export class Wda {
  readonly #agent: SocketAgent
  #session = ''

  constructor(open: () => Promise<Socket>) {
    this.#agent = new SocketAgent(open)
  }

  destroy(): void {
    this.#agent.destroy()
  }

  async request(method: 'GET' | 'POST', path: string, body?: Fields, timeoutMs = 30_000): Promise<Fields> {
    const signal = AbortSignal.timeout(timeoutMs)
    let status: number | undefined
    let socket: Socket
    let bytes: Buffer
    try {
      const answer = await this.#send(method, path, body, signal)
      status = answer.statusCode
      socket = answer.socket
      const whole = await bytesUpTo(answer, ANSWER_BYTES)
      if (!whole) throw new Error('слишком длинный ответ')
      bytes = whole
    } catch (error) {
      if (signal.aborted) throw new WdaError(`WDA ${method} ${path}: таймаут`, 'timeout')
      throw new WdaError(`WDA недоступен: ${messageOf(error)}`, 'unreachable')
    }
    const answer = await parseJson(bytes).catch(() => {
      // Something else lives at the address where the phone was; the next request shall look for it anew.
      socket.destroy()
      throw new WdaError(`WDA ${method} ${path}: HTTP ${status}`)
    })
    const { error, message } = recordOf(recordOf(answer).value)
    if (typeof error !== 'string') return recordOf(answer)
    const reason = textOrEmpty(message).split('\n')[0]!.slice(0, MESSAGE_LENGTH)
    throw new WdaError(`WDA: ${error}: ${reason}`, error)
  }

  #send(method: string, path: string, body: Fields | undefined, signal: AbortSignal): Promise<IncomingMessage> {
    const json = body && Buffer.from(JSON.stringify(body))
    const headers = json && { 'content-type': 'application/json', 'content-length': json.length }
    return new Promise((resolve, reject) => {
      // A request that still waits for its socket doesn't hear of the signal.
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      httpRequest({ host: 'localhost', agent: this.#agent, method, path, headers, signal })
        .on('response', resolve)
        .on('error', reject)
        .end(json)
    })
  }

  /** Null when WebDriverAgent does not answer. */
  status(timeoutMs = 3000): Promise<Fields | null> {
    return this.request('GET', '/status', undefined, timeoutMs).catch(() => null)
  }

  /** It ends after its answer, which is no JSON. */
  async shutDown(): Promise<void> {
    await this.request('GET', '/wda/shutdown', undefined, SHUT_DOWN_MS).catch(() => {})
  }

  /** Of the phone itself, whichever address it has; empty when WebDriverAgent doesn't tell. */
  async deviceId(timeoutMs: number): Promise<string> {
    return textOrEmpty(recordOf(await this.#value('/wda/device/info', timeoutMs)).uuid)
  }

  async session(): Promise<string> {
    return this.#session || this.#openSession()
  }

  readonly #openSession = sharedRun(async () => {
    const status = await this.status(5000)
    if (!status) throw new WdaError('WDA не отвечает', 'unreachable')
    const running = textOrEmpty(status.sessionId)
    const id = running || (await this.#createSession())
    const settings = running
      ? await this.#missingSettings(id)
      : { ...NO_WAITING, defaultActiveApplication: SPRINGBOARD }
    // Without the settings every command only takes longer.
    if (Object.keys(settings).length) await this.#sendSettings(id, settings).catch(() => {})
    this.#session = id
    return id
  })

  async #createSession(): Promise<string> {
    const capabilities = { alwaysMatch: { shouldWaitForQuiescence: false, waitForIdleTimeout: 0 }, firstMatch: [{}] }
    const answer = await this.request('POST', '/session', { capabilities }, 90_000)
    const id = textOrEmpty(answer.sessionId) || textOrEmpty(recordOf(answer.value).sessionId)
    if (!id) throw new WdaError('WDA не вернул sessionId')
    return id
  }

  /** Another client's session keeps its settings, but for the waiting. */
  async #missingSettings(id: string): Promise<Fields> {
    const answer = await this.request('GET', `/session/${id}/appium/settings`, undefined, 10_000).catch(recordOf)
    const current = recordOf(recordOf(answer).value)
    return Object.fromEntries(Object.entries(NO_WAITING).filter(([name, value]) => current[name] !== value))
  }

  async #sendSettings(id: string, settings: Fields): Promise<void> {
    await this.request('POST', `/session/${id}/appium/settings`, { settings }, 15_000)
  }

  /** WebDriverAgent forgets its session when it restarts, so a lost one is opened anew, once. */
  async withSession<T>(call: (id: string) => Promise<T>): Promise<T> {
    const id = await this.session()
    try {
      return await call(id)
    } catch (error) {
      if (!sessionLost(error)) throw error
      if (this.#session === id) this.#session = ''
      return call(await this.session())
    }
  }

  async #inSession(path: string, body: Fields, timeoutMs: number): Promise<void> {
    await this.withSession((id) => this.request('POST', `/session/${id}${path}`, body, timeoutMs))
  }

  async #value(path: string, timeoutMs: number): Promise<unknown> {
    return (await this.request('GET', path, undefined, timeoutMs)).value
  }

  settings(settings: Fields): Promise<void> {
    return this.withSession((id) => this.#sendSettings(id, settings))
  }

  async gesture(points: readonly PhonePoint[], holdMs = 50): Promise<void> {
    const [first, ...others] = points
    if (!first) return
    const moves = others.map(({ x, y, ms }) => move(x, y, Math.max(0, Math.round(ms || 0))))
    await this.#inSession('/actions', finger([move(first.x, first.y), DOWN, rest(holdMs), ...moves, UP]), 60_000)
  }

  tap(x: number, y: number): Promise<void> {
    return this.gesture([{ x, y, ms: 0 }], 60)
  }

  longPress(x: number, y: number, ms = 900): Promise<void> {
    return this.gesture([{ x, y, ms: 0 }], ms)
  }

  doubleTap(x: number, y: number): Promise<void> {
    const touch = [DOWN, rest(50), UP]
    return this.#inSession('/actions', finger([move(x, y), ...touch, rest(90), ...touch]), 30_000)
  }

  /** A line feed is the Return key, a backspace deletes one character before the cursor. */
  async keys(text: string): Promise<void> {
    if (text) await this.#inSession('/wda/keys', { value: [...text] }, 120_000)
  }

  pressButton(name: 'volumeUp' | 'volumeDown'): Promise<void> {
    return this.#inSession('/wda/pressButton', { name }, 20_000)
  }

  async home(): Promise<void> {
    await this.request('POST', '/wda/homescreen', undefined, 20_000)
  }

  async lock(): Promise<void> {
    await this.request('POST', '/wda/lock', undefined, 20_000)
  }

  /** Wakes the screen and swipes the lock screen away; it can't enter a passcode. */
  async unlock(): Promise<void> {
    await this.request('POST', '/wda/unlock', undefined, 20_000)
  }

  async locked(): Promise<boolean> {
    return (await this.#value('/wda/locked', 10_000)) !== false
  }

  async activeApp(): Promise<string> {
    return textOrEmpty(recordOf(await this.#value('/wda/activeAppInfo', 15_000)).bundleId)
  }

  async screen(): Promise<{ w: number; h: number; scale: number }> {
    const { screenSize, scale } = recordOf(await this.#value('/wda/screen', 15_000))
    const { width, height } = recordOf(screenSize)
    return { w: numberOf(width), h: numberOf(height), scale: numberOf(scale, 3) }
  }

  async windowSize(): Promise<{ w: number; h: number }> {
    const { width, height } = recordOf(await this.#value('/window/size', 15_000))
    return { w: numberOf(width), h: numberOf(height) }
  }

  /** A PNG in the phone's own pixels. */
  async screenshot(): Promise<Buffer> {
    return decodeBase64(textOrEmpty(await this.#value('/screenshot', 60_000)))
  }

  /** The tree of the app in front. */
  async source(timeoutMs = 60_000): Promise<Fields> {
    return recordOf(await this.#value('/source?format=json', timeoutMs))
  }

  /** The elements as XML, without what WebDriverAgent computes slowly: 0.3 s in place of 7 s. */
  async sourceXml(timeoutMs = 30_000): Promise<string> {
    const left = 'visible,accessible,index,hittable'
    return textOrEmpty(await this.#value(`/source?format=xml&excluded_attributes=${left}`, timeoutMs))
  }

  async launch(bundleId: string): Promise<void> {
    await this.#inSession('/wda/apps/launch', { bundleId, shouldWaitForQuiescence: false }, 90_000)
    await this.settings({ defaultActiveApplication: SPRINGBOARD }).catch(() => {})
  }

  terminate(bundleId: string): Promise<void> {
    return this.#inSession('/wda/apps/terminate', { bundleId }, 30_000)
  }

  openUrl(url: string): Promise<void> {
    return this.#inSession('/url', { url }, 60_000)
  }

  mjpeg({ fps, quality, scalePct }: { fps: number; quality: number; scalePct: number }): Promise<void> {
    return this.settings({
      mjpegServerFramerate: fps,
      mjpegServerScreenshotQuality: quality,
      mjpegScalingFactor: scalePct,
      // Otherwise the picture of a phone that is held sideways lies on its side.
      mjpegFixOrientation: true,
    })
  }
}

/** WebDriverAgent would wait after every command until the app and its animations rest. */
const NO_WAITING = { waitForIdleTimeout: 0, animationCoolOffTimeout: 0 }
