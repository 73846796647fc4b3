import { randomInt } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer as createHttpServer, type Server as HttpServer } from 'node:http'
import { createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { freePort } from '../../free-port.ts'
import { ChatApp } from './chat-app.ts'
import { type Command, startGoIos } from './go-ios.ts'
import { startMultiplexer, type Way } from './multiplexer.ts'
import { WebDriverAgent } from './web-driver-agent.ts'

const COMMANDS = 8100
const PICTURES = 9100
const PORTS = [COMMANDS, PICTURES]

interface Options {
  /** Running already, only installed, or not on the phone at all. */
  wda?: 'running' | 'installed' | 'absent'
  iosVersion?: string
}

const udidOf = () =>
  `00008110-${randomInt(2 ** 47)
    .toString(16)
    .padStart(16, '0')
    .toUpperCase()}`

class Iphone extends WebDriverAgent {
  readonly udid = udidOf()
  /** The phone's place on the "network": a loopback address of its own. */
  readonly ip = `127.${randomInt(1, 255)}.${randomInt(255)}.${randomInt(2, 255)}`
  readonly app: ChatApp
  readonly requests: Record<string, unknown>[] = []
  readonly commands: string[][] = []
  readonly address: { path: string }
  readonly goIos: string
  readonly tunnelPort: number
  trusted = true
  developerMode = true
  imageMounted = true
  /** What go-ios prints before it ends instead of starting WebDriverAgent. */
  runnerFails = ''
  /** WebDriverAgent can be reached by cable while it listens for nothing else. */
  loopbackWorks = true
  /** How long WebDriverAgent takes to start. */
  startMs = 0
  #cabled = true
  #wifi = false
  #runs: 'no' | 'for-cable' | 'for-all'
  readonly #folder: string
  readonly #options: Options
  readonly #networkServers: Server[] = []
  #tunnelAgent: HttpServer | undefined
  #runner: Command | undefined
  #stops: (() => unknown)[] = []
  #cut = () => {}

  constructor(folder: string, tunnelPort: number, options: Options) {
    const app = new ChatApp()
    super(app, () => (this.#wifi ? this.ip : undefined))
    this.app = app
    this.#folder = folder
    this.#options = options
    this.#runs = (options.wda ?? 'running') === 'running' ? 'for-all' : 'no'
    this.address = { path: join(folder, 'usbmuxd') }
    this.goIos = join(folder, 'ios')
    this.tunnelPort = tunnelPort
  }

  /** For the real application. */
  get env() {
    return { USBMUXD_SOCKET_ADDRESS: this.address.path }
  }

  get wdaRuns() {
    return this.#runs !== 'no'
  }

  async start(): Promise<this> {
    const multiplexer = await startMultiplexer({
      path: this.address.path,
      udid: this.udid,
      ways: (request) => {
        this.requests.push(request)
        return this.#ways()
      },
      listens: (port) => this.wdaRuns && PORTS.includes(port),
      serve: (port, socket) => (port === COMMANDS ? this.command(socket) : this.picture(socket)),
    })
    this.#cut = multiplexer.cut
    for (const port of PORTS) {
      const server = createServer((socket) => {
        if (!this.#wifi || this.#runs !== 'for-all') socket.destroy()
        else if (port === COMMANDS) this.command(socket)
        else this.picture(socket)
      })
      // Only Linux has all of 127.0.0.0/8; elsewhere this phone is never on the network.
      await new Promise<void>((resolve) => server.once('error', () => resolve()).listen(port, this.ip, resolve))
      this.#networkServers.push(server)
    }
    const endPrograms = await startGoIos(this.goIos, join(this.#folder, 'ios.socket'), (command) => this.#run(command))
    this.#stops = [endPrograms, multiplexer.stop, ...this.#networkServers.map((server) => () => server.close())]
    return this
  }

  async stop(): Promise<void> {
    this.end()
    this.#tunnelAgent?.close()
    for (const stop of this.#stops) await stop()
    await rm(this.#folder, { recursive: true, force: true })
  }

  unplug(): void {
    this.#cabled = false
    this.#cut()
  }

  plugIn(): void {
    this.#cabled = true
  }

  /** What has started WebDriverAgent ends, as with a cable that is pulled, and WebDriverAgent goes on. */
  loseRunner(): void {
    const runner = this.#runner
    this.#runner = undefined
    runner?.end(1)
  }

  protected override shutDown(): void {
    this.restart()
  }

  /** Nothing that was started on it runs afterwards. */
  restart(): void {
    this.#runs = 'no'
    this.end()
    this.loseRunner()
  }

  set wifi(on: boolean) {
    this.#wifi = on
    if (!on) this.hangUp()
  }

  loseSession(): void {
    this.sessionId = null
  }

  #ways(): Way[] {
    const cable: Way[] = this.#cabled ? [{ id: 7, conn: 'USB' }] : []
    // usbmuxd forgets a phone on the network soon after its cable is gone.
    return this.#cabled && this.#wifi ? [...cable, { id: 8, conn: 'Network', ip: this.ip }] : cable
  }

  #run(command: Command): void {
    const { args } = command
    this.commands.push(args)
    if (args[0] === 'runwda') this.#startWda(command)
    else if (args[0] === 'tunnel') this.#startTunnel(command)
    else command.end(...this.#print(args))
  }

  /** The exit code and output of a command that ends at once. */
  #print(args: string[]): [code: number, output?: string] {
    switch (args.slice(0, args[0] === 'info' ? 1 : 2).join(' ')) {
      case 'info': {
        const device = { DeviceName: 'Айфон Анны', ProductType: 'iPhone14,5', ProductVersion: this.#version }
        return this.trusted ? [0, JSON.stringify(device)] : [1, 'please unlock the device']
      }
      case 'devmode get':
        return [0, JSON.stringify({ DeveloperModeEnabled: this.developerMode })]
      case 'image list':
        return [0, this.imageMounted ? JSON.stringify({ signature: 'a1b2' }) : 'none']
      case 'image auto':
        this.imageMounted = true
        return [0]
      case 'apps --list':
        return [0, this.#apps(args.includes('--all'))]
      default:
        return [0]
    }
  }

  get #version() {
    return this.#options.iosVersion ?? '17.5.1'
  }

  #apps(all: boolean): string {
    const runner = 'com.anna.WebDriverAgentRunner.xctrunner WebDriverAgentRunner-Runner 1.0'
    const apps = [
      '{"level":"info"}',
      'org.demo.app Мой чат 2.1',
      ...(all ? ['com.apple.Preferences Settings 1.0'] : []),
    ]
    return [...apps, ...(this.#options.wda === 'absent' ? [] : [runner])].join('\n')
  }

  #startTunnel(command: Command): void {
    const tunnels = JSON.stringify([{ udid: this.udid, address: 'fd00::1', rsdPort: 58_783 }])
    const agent = createHttpServer((_, response) => response.end(tunnels)).listen(this.tunnelPort, '127.0.0.1')
    this.#tunnelAgent = agent
    command.onEnded(() => agent.close())
  }

  #startWda(command: Command): void {
    if (this.runnerFails) {
      command.end(1, this.runnerFails)
      return
    }
    const forCable = command.args.includes('--env=USE_IP=127.0.0.1')
    const starting = setTimeout(() => {
      if (!forCable) this.#runs = 'for-all'
      else if (this.loopbackWorks) this.#runs = 'for-cable'
    }, this.startMs)
    this.#runner = command
    command.onEnded(() => {
      clearTimeout(starting)
      // The end of one that was replaced is heard late.
      if (this.#runner !== command) return
      this.#runs = 'no'
      this.end()
    })
  }
}

export async function startIphone(options: Options = {}): Promise<Iphone> {
  const folder = await mkdtemp(join(tmpdir(), 'iphone-'))
  return new Iphone(folder, await freePort(), options).start()
}
