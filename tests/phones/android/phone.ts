import { once } from 'node:events'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { serveAdb } from './adb-link.ts'
import { receiveFiles } from './file-sync.ts'
import { type Film, makeFilm } from './film.ts'
import { createScreen } from './scrcpy.ts'
import { type Answer, shellOutput, wordsOf } from './shell.ts'
import { uiDump } from './ui.ts'

const MODEL = 'Phone 1'
/** The kind of message that starts an app, by its package or by a question mark and its name. */
const START_APP = 16
/** Keys, texts, touches and the wheel have the kinds up to this one. */
const LAST_INPUT = 3
/** The phone's size in touch units. */
const SCREEN = { w: 1080, h: 2400 }

/** A phone in the test's own process. Whatever is set here holds from the next question on. */
export class TestPhone {
  serial = 'TEST0001'
  name = 'Тестовый телефон'
  app = 'org.demo.app'
  packages = ['org.demo.app']
  /** The packages behind the names under the icons. */
  names: Record<string, string> = {}
  /** What the screen shows. A film of another shape is a phone that was turned. */
  film: Film = makeFilm({ w: 576, h: 1280, colour: '#336699' })
  /** The interface as uiautomator tells it; nothing while the screen moves. */
  dump: string | undefined = uiDump(this.app, [])
  png: Buffer = Buffer.alloc(0)
  /** In its Wi-Fi network. */
  address: string | undefined
  faults: {
    /** The video is no video at all, or has a packet of two gigabytes. */
    video?: 'garbage' | 'huge'
    /** The scrcpy server ends at once and says this. */
    server?: string
    /** It takes no touch and no key: the scrcpy server only prints that. */
    input?: 'refused'
    /** The screen can only be dumped to a file. */
    dump?: 'file'
  } = {}

  /** Every command of its shell, as the shell understood it. */
  readonly commands: string[][] = []
  /** Every message to the scrcpy server, in hex. */
  readonly control: string[] = []
  readonly files = new Map<string, Buffer>()
  /** Called with each message to the scrcpy server, for a phone that reacts. */
  onControl: (message: Buffer) => void = () => {}
  /** Called with the time stamp of each picture, in microseconds, as it leaves. */
  onPicture: (pts: number) => void = () => {}
  /** Called with each service that adb asks for ("sync:", "localabstract:…"), before it begins. */
  onService: (service: string) => void = () => {}

  port = 0
  plugged = true
  private allowed = true
  private readonly greetings = new Set<() => void>()
  private readonly screens = new Map<string, ReturnType<typeof createScreen>>()
  private readonly links = new Set<Socket>()
  private readonly servers: Server[] = []

  /** Listens on loopback, for `adb connect`. */
  async start(): Promise<this> {
    this.port = await this.listen('127.0.0.1', 0)
    return this
  }

  async stop(): Promise<void> {
    this.cut()
    for (const server of this.servers) server.close()
  }

  /** Nothing reaches it any more, until `plug` of its adb. */
  cut(): void {
    this.plugged = false
    for (const link of this.links) link.destroy()
  }

  /** The next computer that connects has to be allowed first. */
  forbid(): void {
    this.allowed = false
  }

  allow(): void {
    this.allowed = true
    for (const greet of this.greetings) greet()
    this.greetings.clear()
  }

  /** A finger still lies on the screen. */
  get touched(): boolean {
    const last = this.control.findLast((message) => message.startsWith('02'))
    return last !== undefined && !last.startsWith('0201')
  }

  /** A scrcpy server runs on it. */
  get isShown(): boolean {
    return this.screens.size > 0
  }

  private async listen(host: string, port: number): Promise<number> {
    const server = createServer((socket) => this.serve(socket)).listen(port, host)
    this.servers.push(server)
    await once(server, 'listening')
    return (server.address() as AddressInfo).port
  }

  private serve(socket: Socket) {
    if (!this.plugged) return void socket.destroy()
    this.links.add(socket)
    socket.once('close', () => this.links.delete(socket))
    serveAdb(socket, {
      banner: `ro.product.name=test;ro.product.model=${MODEL.replaceAll(' ', '_')};ro.product.device=test;`,
      whenAllowed: (greet) => {
        if (this.allowed) greet()
        else this.greetings.add(greet)
        return this.allowed
      },
      open: (service, stream) => this.open(service, stream),
    })
  }

  private open(service: string, stream: Duplex): boolean {
    this.onService(service)
    const [, kind, line] = /^(shell|exec)[^:]*:(.*)$/s.exec(service) ?? []
    if (kind && line !== undefined) void this.execute(line, stream, service.startsWith('shell,v2'))
    else if (service === 'sync:') receiveFiles(stream, (path, content) => this.files.set(path, content))
    else if (service.startsWith('tcpip:')) void this.switchToWifi(Number(service.slice('tcpip:'.length)), stream)
    else return this.screens.get(service.replace('localabstract:', ''))?.connect(stream) ?? false
    return true
  }

  private async switchToWifi(port: number, stream: Duplex) {
    if (this.address) await this.listen(this.address, port)
    stream.end(`restarting in TCP mode port: ${port}\n`)
  }

  private async execute(line: string, stream: Duplex, marked: boolean) {
    const words = await wordsOf(line)
    this.commands.push(words)
    const output = shellOutput(stream, marked)
    if (words[1] === 'app_process') this.runScreen(words, stream, output)
    else output.end(this.answer(words))
  }

  /** The scrcpy server lives until its shell or one of its sockets closes. */
  private runScreen(words: string[], stream: Duplex, output: ReturnType<typeof shellOutput>) {
    const id = words.find((word) => word.startsWith('scid='))?.slice('scid='.length)
    const jar = this.files.get(words[0]!.replace('CLASSPATH=', ''))
    const problem = this.faults.server ?? (jar && id ? undefined : 'Error: Could not find or load main class')
    if (problem) return output.end({ error: `${problem}\n`, code: 1 })
    const name = `scrcpy_${id}`
    const end = () => {
      this.screens.delete(name)
      screen.close()
      output.end({})
    }
    const screen = createScreen(
      {
        film: () => this.film,
        fault: () => this.faults.video,
        onPicture: (pts) => this.onPicture(pts),
        onMessage: (message) => {
          this.control.push(message.toString('hex'))
          if (this.faults.input && message[0]! <= LAST_INPUT) {
            output.complain('java.lang.SecurityException: Injecting input events requires INJECT_EVENTS permission\n')
          }
          if (message[0] === START_APP) this.startApp(message.subarray(2).toString())
          this.onControl(message)
        },
      },
      end,
    )
    // The real one takes a moment until it listens.
    setTimeout(() => this.screens.set(name, screen), 50)
    stream.resume().once('close', end)
  }

  private startApp(wanted: string) {
    const found = wanted.startsWith('?') ? this.names[wanted.slice(1)] : wanted
    if (found && this.packages.includes(found)) this.app = found
  }

  private answer(words: string[]): Answer {
    const command = words.join(' ')
    const { w, h } = SCREEN
    if (command === 'getprop')
      return {
        out: this.properties()
          .map(([name, value]) => `[${name}]: [${value}]\n`)
          .join(''),
      }
    if (words[0] === 'getprop') return { out: `${new Map(this.properties()).get(words[1]!) ?? ''}\n` }
    if (command === 'wm size') return { out: `Physical size: ${w}x${h}\n` }
    if (command === 'dumpsys window displays') {
      return { out: `  mCurrentFocus=Window{a1b2c3 u0 ${this.app}/${this.app}.MainActivity}\n` }
    }
    if (command === 'pm list packages -3') return { out: this.packages.map((name) => `package:${name}\n`).join('') }
    if (command === 'screencap -p') return { out: this.png }
    if (command.startsWith('pm path ')) {
      return this.packages.includes(words[2]!) ? { out: `package:/data/app/${words[2]}/base.apk\n` } : { code: 1 }
    }
    if (command.startsWith('am start ') && words.at(-1)!.startsWith('nobody:')) {
      return { error: 'Error: Activity not started, unable to resolve Intent { act=android.intent.action.VIEW }\n' }
    }
    if (command.startsWith('ip '))
      return { out: this.address ? `    inet ${this.address}/24 scope global wlan0\n` : '' }
    if (command.startsWith('uiautomator dump ')) return this.dumpTo(words[2]!)
    if (words[0] === 'cat') return { out: this.files.get(words[1]!) ?? '' }
    if (words[0] === 'rm') this.files.delete(words.at(-1)!)
    return {}
  }

  private dumpTo(path: string): Answer {
    if (this.dump === undefined || (this.faults.dump && path === '/dev/tty'))
      return { error: 'ERROR: could not get idle state.\n' }
    if (path !== '/dev/tty') this.files.set(path, Buffer.from(this.dump))
    // The spelling is Android's.
    return { out: `${path === '/dev/tty' ? this.dump : ''}UI hierchary dumped to: ${path}\n` }
  }

  private properties(): [string, string][] {
    return [
      ['ro.serialno', this.serial],
      ['persist.sys.device_name', this.name],
      ['ro.product.brand', 'Test'],
      ['ro.product.model', MODEL],
      ['ro.build.version.release', '14'],
    ]
  }
}
