import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import sharp from 'sharp'
import type { ChatApp } from './chat-app.ts'

export interface Call {
  method: string
  path: string
  body?: Record<string, unknown>
}

type Stream = 'sound' | 'garbage' | 'huge' | 'quiet'

interface Action {
  type: string
  x?: number
  y?: number
}

const HEADER = 'HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace; boundary=--BoundaryString\r\n\r\n'
const NOISE = Buffer.alloc(65_536, 'noise \r\n')

/** The program on the phone that carries out commands and sends the picture. */
export class WebDriverAgent {
  readonly calls: Call[] = []
  /** How long it takes for a command, by the end of the path: a time, or until the promise is settled. */
  readonly delays: Record<string, number | Promise<unknown>> = {}
  silent = false
  stream: Stream = 'sound'
  sessionId: string | null = null
  settings: Record<string, unknown> = {}
  locked = false
  readonly #deviceId = randomUUID()
  readonly #app: ChatApp
  readonly #ip: () => string | undefined
  readonly #sockets = new Set<Socket>()
  readonly #server = createServer((request, response) => this.#answer(request, response))

  constructor(app: ChatApp, ip: () => string | undefined) {
    this.#app = app
    this.#ip = ip
  }

  /** A stream to port 8100. */
  command(socket: Socket): void {
    this.#keep(socket)
    this.#server.emit('connection', socket)
  }

  /** A stream to port 9100. */
  picture(socket: Socket): void {
    this.#keep(socket)
    socket.once('data', () => this.#film(socket))
  }

  end(): void {
    this.sessionId = null
    this.hangUp()
  }

  /** Somebody has asked it to end. */
  protected shutDown(): void {
    this.end()
  }

  protected hangUp(): void {
    for (const socket of this.#sockets) socket.destroy()
  }

  #keep(socket: Socket): void {
    this.#sockets.add(socket)
    socket.on('close', () => this.#sockets.delete(socket)).on('error', () => {})
  }

  async #film(socket: Socket): Promise<void> {
    socket.write(HEADER)
    for (let tick = 0; !socket.destroyed; tick++) {
      const part = this.stream === 'sound' ? await this.#part(tick) : FAULTY_PARTS[this.stream]
      if (!socket.destroyed) socket.write(part)
      await pause(1000 / Number(this.settings.mjpegServerFramerate ?? 10))
    }
  }

  async #part(tick: number): Promise<Buffer> {
    const scale = Number(this.settings.mjpegScalingFactor ?? 100) / 100
    const width = Math.round(this.#app.size.width * 3 * scale)
    const quality = Number(this.settings.mjpegServerScreenshotQuality ?? 25)
    const picture = sharp(await sharp(this.#app.svg(tick)).resize({ width }).png().toBuffer())
    // The phone's own picture stays upright in its case, whichever way the phone is held.
    const isOnItsSide = this.#app.size.width > this.#app.size.height && !this.settings.mjpegFixOrientation
    const jpeg = await picture
      .rotate(isOnItsSide ? 90 : 0)
      .jpeg({ quality })
      .toBuffer()
    const header = `--BoundaryString\r\nContent-type: image/jpeg\r\nContent-Length: ${jpeg.length}\r\n\r\n`
    return Buffer.concat([Buffer.from(header), jpeg, Buffer.from('\r\n\r\n')])
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const { method = '', url: path = '' } = request
    const body = chunks.length ? JSON.parse(Buffer.concat(chunks).toString()) : undefined
    this.calls.push({ method, path, ...(body && { body }) })
    const [, wait = 0] = Object.entries(this.delays).find(([end]) => path.endsWith(end)) ?? []
    await (typeof wait === 'number' ? pause(wait) : wait)
    if (this.silent) return
    if (path === '/wda/shutdown') {
      response.end('Shutting down', () => this.shutDown())
      return
    }
    const value = await this.#carryOut(method, path, body)
    const failed = value !== null && typeof value === 'object' && 'error' in value
    response.writeHead(failed ? 404 : 200, { 'content-type': 'application/json' })
    response.end(JSON.stringify({ value, sessionId: this.sessionId }))
  }

  async #carryOut(method: string, path: string, body: Record<string, unknown> = {}): Promise<unknown> {
    const { size } = this.#app
    const [, session, command] = path.match(/^\/session\/([^/]+)(\/.*)$/) ?? []
    if (session && session !== this.sessionId) {
      return { error: 'invalid session id', message: 'Session does not exist\nat FBSession' }
    }
    switch (`${method} ${command ?? path.split('?')[0]}`) {
      case 'GET /status':
        return { ready: true, ios: { ip: this.#ip() } }
      case 'GET /wda/device/info':
        return { name: 'iPhone', uuid: this.#deviceId }
      case 'POST /session':
        this.sessionId = randomUUID()
        return { sessionId: this.sessionId, capabilities: {} }
      case 'GET /appium/settings':
        return this.settings
      case 'POST /appium/settings':
        Object.assign(this.settings, body.settings)
        return this.settings
      case 'POST /actions':
        this.#touch(body)
        return null
      case 'POST /wda/keys':
        this.#app.type(body.value as string[])
        return null
      case 'GET /window/size':
        return size
      case 'GET /wda/screen':
        return { screenSize: size, scale: 3 }
      case 'GET /wda/activeAppInfo':
        return { bundleId: this.#app.bundleId }
      case 'GET /wda/locked':
        return this.locked
      case 'POST /wda/lock':
      case 'POST /wda/unlock':
        this.locked = path.endsWith('/lock')
        return null
      case 'GET /source':
        return path.includes('format=xml') ? this.#app.xml() : this.#app.tree()
      case 'GET /screenshot': {
        const png = await sharp(this.#app.svg())
          .resize({ width: size.width * 3 })
          .png()
          .toBuffer()
        return png.toString('base64').replace(/.{64}/g, '$&\r\n')
      }
      case 'POST /wda/homescreen':
      case 'POST /wda/pressButton':
      case 'POST /wda/apps/launch':
      case 'POST /wda/apps/terminate':
      case 'POST /url':
        return null
      default:
        return { error: 'unknown command', message: `Unhandled endpoint: ${path}` }
    }
  }

  #touch({ actions }: Record<string, unknown>): void {
    const [pointer] = actions as { actions: Action[] }[]
    const places = pointer?.actions.filter(({ type }) => type === 'pointerMove') ?? []
    const [place] = places
    if (places.length === 1) this.#app.tap({ x: place?.x ?? 0, y: place?.y ?? 0 })
  }
}

const FAULTY_PARTS: Record<Exclude<Stream, 'sound'>, Buffer | string> = {
  garbage: NOISE,
  huge: 'Content-type: image/jpeg\r\nContent-Length: 999999999999\r\n\r\n',
  quiet: '',
}
