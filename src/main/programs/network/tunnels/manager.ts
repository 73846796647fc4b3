import { randomBytes } from 'node:crypto'
import type { ParsedProxy } from '#main/base/http'
import { freePort } from '#main/base/platform'
import { messageOf, serialQueues } from '#shared/base'
import type { Probe, Tunnel } from '#shared/programs/network'
import type { TunnelEngine } from './engine.ts'
import { startEngine, sweepEngines } from './engine-process.ts'
import { startForwarder } from './forwarder.ts'
import { isPortUnusable, type RunningTunnel } from './tunnel.ts'

const PORT_TRIES = 5
/** An engine that dies sooner would only die again. */
const STEADY_MS = 60_000

export interface TunnelDeps {
  folder: string
  engine: Pick<TunnelEngine, 'find'>
  /** Throws when the link cannot be read. */
  parsedProxy(id: string): ParsedProxy
  /** One port from run to run: panes outlive the application and keep the address. `another`: that one is taken. */
  proxyPort(id: string, another: boolean): Promise<number>
  onStatus(): void
  engineStartMs: number
}

/** One local tunnel for each proxy in use. */
export class TunnelManager {
  private readonly running = new Map<string, RunningTunnel & { port: number }>()
  private readonly statuses = new Map<string, Tunnel>()
  private readonly ensuring = new Map<string, Promise<Tunnel>>()
  private readonly turns = serialQueues()
  private swept: Promise<void> | undefined

  constructor(private readonly deps: TunnelDeps) {}

  /** Ends the engines that the last run left behind. */
  sweep(): Promise<void> {
    this.swept ??= sweepEngines(this.deps.folder).catch((error) => console.error('[network] уборка туннелей:', error))
    return this.swept
  }

  list(): Tunnel[] {
    return [...this.statuses.values()]
  }

  /** Starts the tunnel unless it runs, and answers "up" or "error". Never fails. */
  ensure(id: string): Promise<Tunnel> {
    const joined =
      this.ensuring.get(id) ??
      this.turns
        .run(id, () => this.bringUp(id))
        .finally(() => this.ensuring.get(id) === joined && this.ensuring.delete(id))
    this.ensuring.set(id, joined)
    return joined
  }

  /** The address at which the tunnel listens. */
  urlOf(id: string): string | undefined {
    const tunnel = this.running.get(id)
    return tunnel && `http://127.0.0.1:${tunnel.port}`
  }

  lastFailure(id: string): string | undefined {
    return this.running.get(id)?.lastFailure?.()
  }

  noteProbe(id: string, probe: Probe): Tunnel | undefined {
    const tunnel = this.running.get(id)
    return tunnel && this.tell({ proxyId: id, state: 'up', mode: tunnel.mode, ...probe })
  }

  stop(id: string): Promise<void> {
    this.ensuring.delete(id)
    return this.turns.run(id, async () => {
      const tunnel = this.running.get(id)
      this.running.delete(id)
      this.statuses.delete(id)
      await tunnel?.stop()
      this.deps.onStatus()
    })
  }

  /** `mode`: only the tunnels of that kind. */
  async stopAll(mode?: RunningTunnel['mode']): Promise<void> {
    const ids = new Set([...this.statuses.keys(), ...this.ensuring.keys()])
    const chosen = [...ids].filter((id) => !mode || (this.running.get(id)?.mode ?? mode) === mode)
    await Promise.all(chosen.map((id) => this.stop(id)))
  }

  private async bringUp(id: string): Promise<Tunnel> {
    try {
      const tunnel = this.running.get(id) ?? (await this.start(id))
      // A forwarder whose proxy is gone goes on listening: the panes that use it recover when the proxy does.
      await tunnel.reach?.()
      const known = this.statuses.get(id)
      return known?.state === 'up' ? known : this.tell({ proxyId: id, state: 'up', mode: tunnel.mode })
    } catch (error) {
      return this.tell({ proxyId: id, state: 'error', error: messageOf(error) })
    }
  }

  private async start(id: string) {
    const proxy = this.deps.parsedProxy(id)
    this.tell({ proxyId: id, state: 'starting' })
    await this.sweep()
    for (let tried = 1; ; tried++) {
      const port = await this.deps.proxyPort(id, tried > 1)
      try {
        const tunnel = { ...(await this.open(id, proxy, port)), port }
        this.running.set(id, tunnel)
        return tunnel
      } catch (error) {
        if (!isPortUnusable((error as NodeJS.ErrnoException).code) || tried === PORT_TRIES) throw error
      }
    }
  }

  private async open(id: string, proxy: ParsedProxy, port: number): Promise<RunningTunnel> {
    if (!proxy.outbound) return startForwarder(proxy, port)
    const { folder, engineStartMs: startMs } = this.deps
    const engine = await this.deps.engine.find()
    if (!engine) throw new Error('не установлен движок туннелей sing-box')
    // The engine does not know whose programs ask it, so it serves our forwarder alone.
    const login = { user: 'yelto', password: randomBytes(24).toString('hex') }
    const entrance = { kind: 'http', host: '127.0.0.1', port: await freePort(), login } as const
    const forwarder = await startForwarder(entrance, port)
    const started = Date.now()
    const onDeath = (error: string) => {
      void forwarder.stop() // gives the port free at once
      this.running.delete(id)
      this.tell({ proxyId: id, state: 'error', error })
      // The panes that were started with its address go on using it.
      if (Date.now() - started > STEADY_MS) void this.ensure(id)
    }
    try {
      const running = await startEngine({ engine, folder, id, proxy, entrance, startMs, onDeath })
      const stop = async () => void (await Promise.all([forwarder.stop(), running.stop()]))
      return { mode: 'engine', stop }
    } catch (error) {
      await forwarder.stop()
      throw error
    }
  }

  private tell(status: Tunnel): Tunnel {
    this.statuses.set(status.proxyId, status)
    this.deps.onStatus()
    return status
  }
}
