import type { Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/base'
import { encodeFrame, NdjsonDecoder } from '#shared/platform'
import { clientProof, proofEqual, serverProof } from './proofs.ts'
import { type DaemonEvent, type DaemonReply, DEFAULT_PROFILE } from './protocol.ts'
import { DaemonSession } from './session.ts'
import type { PtySpawnSpec } from './spec.ts'

/** A client this far behind is cut off: it would grow the daemon without bound. It reads the buffers on its return. */
const MAX_CLIENT_QUEUE = 16 * 1024 * 1024

/** How long the programs of a profile outlive the loss of its application: a crash or an update, not a day. */
const ORPHAN_GRACE_MS = 60_000

/** After the application has lost its display: the user may find out only when he is back at his desk. */
const LONG_GRACE_MS = 12 * 60 * 60_000

const IDLE_EXIT_MS = 30_000

/** The last answer is still on its way to the client. */
const EXIT_DELAY_MS = 100

/** Killed programs are gone by then, even on a busy machine. */
const ENDED_MS = 2000
const ENDED_LOOK_MS = 20

interface Client {
  socket: Socket
  profile: string
  /** The client asked to shut down, so its disconnect is expected. */
  leaving: boolean
  graceMs: number
  /** Bytes of answers on their way. A list of many panes is longer than `MAX_CLIENT_QUEUE`, and was asked for. */
  answering: number
}

type Message = Record<string, unknown>

export interface DaemonHost {
  token: string
  version: string
  log(line: string): void
  exit(): void
}

/** Serves the pseudo-terminals of every profile that shares the data folder. */
export class TerminalDaemon {
  /** by `keyOf`: a copied profile has panes with the same ids */
  private readonly sessions = new Map<string, DaemonSession>()
  private readonly clients = new Set<Client>()
  private readonly graces = new Map<string, NodeJS.Timeout>()
  private lastActivity = performance.now()

  constructor(private readonly host: DaemonHost) {}

  accept(socket: Socket): void {
    const decoder = new NdjsonDecoder()
    let client: Client | undefined
    socket.on('data', (chunk) => {
      for (const message of decoder.push(chunk) as (Message | null)[]) {
        if (client) this.handle(client, message ?? {})
        else {
          client = this.admit(socket, message ?? {})
          if (!client) return void socket.destroy()
        }
      }
    })
    socket.on('drain', () => {
      if (client) this.release((session) => session.profile === client!.profile && session.socketDrained())
    })
    socket.on('error', () => {}) // 'close' follows
    socket.on('close', () => this.lose(client))
  }

  isIdle(): boolean {
    const quiet = performance.now() - this.lastActivity > IDLE_EXIT_MS
    return quiet && this.sessions.size === 0 && this.clients.size === 0
  }

  private admit(socket: Socket, hello: Message): Client | undefined {
    const { token } = this.host
    const { nonce } = hello
    const challenged = typeof nonce === 'string' && nonce.length >= 16 && nonce.length <= 128
    const known = challenged ? proofEqual(hello.proof, clientProof(token, nonce)) : proofEqual(hello.token, token)
    if (hello.op !== 'hello' || !known) return undefined

    const profile = profileOf(hello) ?? DEFAULT_PROFILE
    const client: Client = { socket, profile, leaving: false, graceMs: ORPHAN_GRACE_MS, answering: 0 }
    this.clients.add(client)
    this.active()
    // Resumes the output that the profile's previous connection had paused.
    this.release((session) => session.profile === profile && session.resume())
    if (this.graces.has(profile)) {
      clearTimeout(this.graces.get(profile))
      this.graces.delete(profile)
      this.host.log(`profile ${profile} is back: grace cancelled`)
    }
    const proof = challenged ? { proof: serverProof(token, nonce) } : {}
    this.reply(client, { id: 0, ok: true, version: this.host.version, pid: process.pid, ...proof })
    this.host.log(`client connected (${this.clients.size})`)
    return client
  }

  private handle(client: Client, message: Message): void {
    this.active()
    const id = typeof message.id === 'number' ? message.id : undefined
    const session = this.sessions.get(keyOf(client.profile, String(message.paneId)))
    const profile = profileOf(message)
    switch (message.op) {
      case 'spawn':
        this.spawn(message.spec as PtySpawnSpec | undefined)
        break
      case 'write':
        if (typeof message.data === 'string') session?.write(message.data)
        else if (typeof message.bytes === 'string') session?.write(Buffer.from(message.bytes, 'base64'))
        break
      case 'sendText':
        if (typeof message.text !== 'string') break
        session?.sendText(message.text, message.enter !== false)
        this.reply(client, { id, ok: session !== undefined })
        break
      case 'resize':
        session?.resize(cells(message.cols), cells(message.rows))
        break
      case 'pause':
        session?.pause(client)
        break
      case 'resume':
        session?.resume()
        break
      case 'kill':
        void session?.kill()
        break
      case 'saved':
        if (session && Number.isInteger(message.total)) session.saved = message.total as number
        break
      case 'killAll':
        void this.killSessions(profile)
        this.reply(client, { id, ok: true })
        break
      case 'list':
        void this.list(client, profile, id)
        break
      case 'linger':
        client.graceMs = LONG_GRACE_MS
        break
      case 'ping':
        this.reply(client, { id, ok: true, version: this.host.version, sessions: this.sessions.size })
        break
      case 'shutdown':
        void this.shutdown(client, profile, id)
        break
    }
  }

  private spawn(spec: PtySpawnSpec | undefined): void {
    if (typeof spec?.paneId !== 'string') return
    const { paneId } = spec
    const profile = spec.profile || DEFAULT_PROFILE
    const key = keyOf(profile, paneId)
    if (this.sessions.has(key)) return
    let session: DaemonSession
    try {
      session = new DaemonSession(spec, {
        send: (data) => this.broadcast(profile, { ev: 'data', paneId, data }),
        launched: () => this.broadcast(profile, { ev: 'launched', paneId }),
        exit: (end) => {
          this.sessions.delete(key)
          this.active()
          this.broadcast(profile, { ev: 'exit', paneId, ...end })
          this.host.log(`exit pane=${paneId} code=${end.exitCode}`)
        },
      })
    } catch (error) {
      const message = messageOf(error)
      this.broadcast(profile, { ev: 'spawnError', paneId, message })
      this.broadcast(profile, { ev: 'exit', paneId, exitCode: 1 })
      return
    }
    this.sessions.set(key, session)
    session.begin(spec)
    if (!spec.missingDirNote) this.host.log(`spawn pane=${paneId} shell=${spec.file}`)
  }

  /** Sends to the clients of one profile; false when some client did not take the message at once. */
  private broadcast(profile: string, event: DaemonEvent): boolean {
    let frame: Buffer | undefined
    let taken = true
    for (const { socket, profile: served, answering } of this.clients) {
      if (served !== profile || socket.destroyed) continue
      if (socket.writableLength - answering > MAX_CLIENT_QUEUE) {
        this.host.log('client queue overflow: dropping socket')
        socket.destroy()
        continue
      }
      frame ??= Buffer.from(encodeFrame(event))
      // `write` returns false for a long message even when the kernel took all of it.
      if (!socket.write(frame) && socket.writableLength > 0) taken = false
    }
    return taken
  }

  private reply(client: Client, reply: DaemonReply): void {
    if (client.socket.destroyed) return
    const frame = Buffer.from(encodeFrame(reply))
    client.answering += frame.length
    client.socket.write(frame, () => {
      client.answering -= frame.length
    })
  }

  /**
   * An application that starts right after the end of the last one would take that one's dying programs for its own, and
   * start no others.
   */
  private async list(client: Client, profile: string | undefined, id: number | undefined): Promise<void> {
    const until = performance.now() + ENDED_MS
    while (this.of(profile).some(({ stopping }) => stopping) && performance.now() < until) await pause(ENDED_LOOK_MS)
    this.reply(client, { id, ok: true, sessions: this.of(profile).map((session) => session.list()) })
  }

  private async shutdown(client: Client, profile: string | undefined, id: number | undefined): Promise<void> {
    this.host.log(profile ? `shutdown of profile ${profile}` : 'shutdown by client')
    client.leaving = true
    await this.killSessions(profile)
    this.reply(client, { id, ok: true })
    if (profile) this.exitIfUnused()
    else setTimeout(() => this.host.exit(), EXIT_DELAY_MS)
  }

  private lose(client: Client | undefined): void {
    this.active()
    if (!client) return
    this.clients.delete(client)
    this.release((session) => session.resume(client))
    const { profile, graceMs } = client
    const served = [...this.clients].some((other) => other.profile === profile)
    if (!client.leaving && !served && !this.graces.has(profile)) {
      this.host.log(`profile ${profile} lost its app: grace ${graceMs} ms`)
      this.graces.set(
        profile,
        setTimeout(() => void this.endOrphans(profile), graceMs),
      )
    }
    // Without a client, output only fills the replay buffers.
    if (this.clients.size === 0) {
      this.release((session) => {
        session.resume()
        session.socketDrained()
      })
    }
  }

  private async endOrphans(profile: string): Promise<void> {
    this.graces.delete(profile)
    this.host.log(`profile ${profile} did not return: killing its sessions`)
    await this.killSessions(profile)
    this.exitIfUnused()
  }

  private exitIfUnused(): void {
    if (!this.isUnused()) return
    setTimeout(() => {
      if (!this.isUnused()) return // an application that was started again has just come
      this.host.log('exit: no sessions and no clients')
      this.host.exit()
    }, EXIT_DELAY_MS)
  }

  private isUnused(): boolean {
    const served = [...this.clients].some((client) => !client.leaving)
    const running = [...this.sessions.values()].some((session) => !session.stopping)
    return !served && !running
  }

  private of(profile: string | undefined): DaemonSession[] {
    return [...this.sessions.values()].filter((session) => !profile || session.profile === profile)
  }

  private async killSessions(profile: string | undefined): Promise<void> {
    await Promise.all(this.of(profile).map((session) => session.kill()))
  }

  private release(lift: (session: DaemonSession) => void): void {
    for (const session of this.sessions.values()) lift(session)
  }

  private active(): void {
    this.lastActivity = performance.now()
  }
}

const keyOf = (profile: string, paneId: string): string => JSON.stringify([profile, paneId])

const profileOf = ({ profile }: Message): string | undefined =>
  typeof profile === 'string' && profile ? profile : undefined

const cells = (value: unknown): number => Math.max(1, Math.trunc(Number(value)) || 1)
