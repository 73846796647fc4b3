import type { Socket } from 'node:net'
import {
  type DaemonRequest,
  KILL_DEADLINE_MS,
  type ListedSession,
  MAX_BUFFER,
  PaneFlow,
  type PtySpawnSpec,
  ReplayBuffer,
} from '#daemon/terminals'
import { pidAlive } from '#main/base/platform'
import { encodeFrame } from '#shared/platform'
import type { PtyExitEvent } from '#shared/programs/terminals'
import type { AdoptedOutput } from './adopted-output.ts'
import type { BackendDeps, PtyBackend, SpawnExtras, SpawnOptions } from './backend.ts'
import {
  type DaemonLink,
  type DaemonMessage,
  hasForeignSessions,
  isOf,
  REQUEST_TIMEOUT_MS,
  readInfo,
  sessionsOf,
  spawnDaemon,
  tryConnect,
} from './daemon-link.ts'
import { DAEMON_GIVE_UP_NOTE, DAEMON_RESTARTED_NOTE, spawnFailureNote } from './notes.ts'

/** How long to wait for a new daemon to listen, for an old one to close, and between two starts. */
const SPAWN_CONNECT_DEADLINE_MS = 5000
const SPAWN_POLL_MS = 150

/** The list carries the replay buffers of all panes; it is asked for twice. */
const LIST_TIMEOUT_MS = 8000

/** A lost daemon is looked for during about a minute. */
const RECONNECT_INTERVAL_MS = 2000
const RECONNECT_MAX_TRIES = 30

/** A daemon that keeps dying is not started for ever … */
const MAX_DAEMON_RESPAWNS = 3
/** … and one that has lived this long is taken as sound. */
const STABLE_DAEMON_MS = 60_000

export interface DaemonPtyDeps extends BackendDeps {
  /** the daemon's program, which lies beside the main process's */
  daemonScript: string
  appVersion: string
  /** the profile that this process serves */
  profile: string
}

/** Has the terminal daemon run the programs of panes, so that they outlive this process. */
export class DaemonPty implements PtyBackend {
  /** The panes found in the daemon at the start. */
  adopted: string[] = []

  private socket: Socket | undefined
  /** adopted and spawned panes whose end was not reported yet */
  private readonly known = new Set<string>()
  /** copies of the daemon's replay buffers, for reads that cannot wait */
  private readonly buffers = new Map<string, ReplayBuffer>()
  private readonly adoptedModes = new Map<string, string>()
  private readonly adoptedOutput = new Map<string, AdoptedOutput>()
  private readonly flows = new Map<string, PaneFlow>()
  /** characters of panes that the daemon counts and their flows don't: printed before this process came */
  private readonly earlier = new Map<string, number>()
  private readonly pendingSpawns = new Map<string, PtySpawnSpec>()
  /** Panes closed while the daemon was away: their programs must not run on unseen. */
  private readonly unsentKills = new Set<string>()
  /** Panes whose last program was told to end: what is typed now would be lost with it. */
  private readonly killed = new Set<string>()

  /** 0 and 1 belong to the hello and the question for foreign sessions */
  private lastRequestId = 1
  private readonly replies = new Map<number, (reply: DaemonMessage | null) => void>()

  private reconnectTries = 0
  private reconnectTimer: NodeJS.Timeout | undefined
  private reconnecting = false
  private respawns = 0
  private lastRespawnAt = Number.NEGATIVE_INFINITY
  private stableTimer: NodeJS.Timeout | undefined
  private closed = false

  constructor(private readonly deps: DaemonPtyDeps) {}

  /** Finds or starts the daemon and adopts this profile's sessions; false when terminals must run in this process. */
  async connect(): Promise<boolean> {
    // A daemon that answered too late at first may be the one that is found after the start.
    let link = (await this.findDaemon()) ?? (await this.startDaemon())
    if (link && link.version !== this.deps.appVersion) {
      link = (await this.retire(link)) ? await this.startDaemon() : null
    }
    if (!link) return false
    this.attach(link)
    await this.listSessions((sessions) => {
      for (const session of sessions) {
        const { paneId, buffer, sizes, total, saved } = session
        this.adopt(session)
        const savedTo = saved === undefined ? undefined : Math.max(0, buffer.length - (total - saved))
        this.adoptedOutput.set(paneId, { buffer, sizes: Array.isArray(sizes) ? sizes : [], savedTo })
        this.adopted.push(paneId)
      }
    })
    return true
  }

  /** The sequence that brings a fresh terminal into the modes of an adopted pane. */
  getAdoptedModes(paneId: string): string {
    return this.adoptedModes.get(paneId) ?? ''
  }

  /** The output of an adopted pane as it was listed, without what came since; given out once. */
  takeAdopted(paneId: string): AdoptedOutput {
    const output = this.adoptedOutput.get(paneId)
    this.adoptedOutput.delete(paneId)
    return output ?? { buffer: '', sizes: [] }
  }

  has(paneId: string): boolean {
    return this.known.has(paneId)
  }

  async activeCount(): Promise<number> {
    const pong = await this.request({ op: 'ping' })
    if (typeof pong?.sessions === 'number') return pong.sessions
    const sessions = sessionsOf(await this.request({ op: 'list' }, LIST_TIMEOUT_MS))
    if (!sessions) throw new Error('Не удалось проверить текущие терминалы')
    return sessions.length
  }

  getBuffer(paneId: string): string {
    return this.buffers.get(paneId)?.toString() ?? ''
  }

  ack(paneId: string, seq: number): void {
    this.flows.get(paneId)?.ack(seq)
  }

  resetFlow(paneId: string): void {
    this.flows.get(paneId)?.resetFlow()
  }

  spawn(options: SpawnOptions, extras: SpawnExtras): void {
    const { paneId } = options
    if (this.closed || this.known.has(paneId)) return
    const spec = this.deps.buildSpawnSpec(options, this.deps.getSettings(), extras)
    this.known.add(paneId)
    this.killed.delete(paneId)
    this.buffers.set(paneId, new ReplayBuffer(MAX_BUFFER))
    if (!this.reconnecting && this.send({ op: 'spawn', spec })) return
    this.pendingSpawns.set(paneId, spec)
    const givenUp = this.reconnectTries >= RECONNECT_MAX_TRIES && !this.reconnectTimer && !this.reconnecting
    if (givenUp) {
      this.reconnectTries = 0
      this.forgetRespawns()
    }
    this.scheduleReconnect()
  }

  write(paneId: string, data: string | Buffer): void {
    if (typeof data === 'string') this.send({ op: 'write', paneId, data })
    else this.send({ op: 'write', paneId, bytes: data.toString('base64') })
  }

  sendText(paneId: string, text: string, enter: boolean): boolean {
    if (!this.known.has(paneId) || this.pendingSpawns.has(paneId) || this.killed.has(paneId)) return false
    return this.send({ op: 'sendText', paneId, text, enter })
  }

  resize(paneId: string, cols: number, rows: number): void {
    const pending = this.pendingSpawns.get(paneId)
    if (pending) Object.assign(pending, { cols, rows })
    else this.send({ op: 'resize', paneId, cols, rows })
  }

  kill(paneId: string): void {
    if (this.pendingSpawns.has(paneId)) {
      this.finishPane(paneId, { exitCode: 0 })
      return
    }
    // Output that is still on its way goes on being numbered, so the flow stays until the exit.
    this.flows.get(paneId)?.dispose()
    this.killed.add(paneId)
    if (!this.send({ op: 'kill', paneId }) && this.known.has(paneId)) this.unsentKills.add(paneId)
  }

  killAll(): void {
    for (const paneId of [...this.known]) this.kill(paneId)
    this.send({ op: 'killAll', profile: this.deps.profile })
  }

  noteSaved(paneId: string, seq: number): void {
    if (this.known.has(paneId)) this.send({ op: 'saved', paneId, total: seq + (this.earlier.get(paneId) ?? 0) })
  }

  async shutdown(deadlineMs = KILL_DEADLINE_MS): Promise<void> {
    for (const flow of this.flows.values()) flow.dispose()
    this.flows.clear()
    this.pendingSpawns.clear()
    await this.request({ op: 'shutdown', profile: this.deps.profile }, deadlineMs)
    this.detach()
  }

  /** Disconnects for good; the programs run on in the daemon. */
  detach(): void {
    this.closed = true
    clearTimeout(this.stableTimer)
    clearTimeout(this.reconnectTimer)
    this.pendingSpawns.clear()
    this.socket?.destroy()
  }

  private async findDaemon(): Promise<DaemonLink | null> {
    const info = readInfo()
    return info && tryConnect(info, this.deps.profile)
  }

  private async startDaemon(): Promise<DaemonLink | null> {
    spawnDaemon(this.deps.daemonScript, this.deps.appVersion)
    const deadline = performance.now() + SPAWN_CONNECT_DEADLINE_MS
    while (performance.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, SPAWN_POLL_MS))
      const link = await this.findDaemon()
      if (link) return link
    }
    return null
  }

  /** Ends a daemon of another version, unless another profile may still need it. */
  private async retire(link: DaemonLink): Promise<boolean> {
    const { socket } = link
    if ((await hasForeignSessions(link, this.deps.profile)) !== false) {
      socket.destroy()
      return false
    }
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        resolve(false)
        socket.destroy()
      }, SPAWN_CONNECT_DEADLINE_MS)
      socket.once('close', () => {
        clearTimeout(timer)
        resolve(true)
      })
      socket.write(encodeFrame({ op: 'shutdown' }))
    })
  }

  private attach({ socket, listen }: DaemonLink): void {
    this.socket = socket
    this.reconnectTries = 0
    clearTimeout(this.stableTimer)
    this.stableTimer = setTimeout(() => this.forgetRespawns(), STABLE_DAEMON_MS).unref()
    socket.once('close', () => this.lost(socket))
    listen((message) => this.handle(message))
    // The daemon has resumed the panes that the lost connection paused; the flows must forget those pauses.
    for (const flow of this.flows.values()) flow.resetFlow()
  }

  private lost(socket: Socket): void {
    if (socket !== this.socket) return
    this.socket = undefined
    clearTimeout(this.stableTimer)
    for (const answer of [...this.replies.values()]) answer(null)
    this.scheduleReconnect()
  }

  private forgetRespawns(): void {
    this.respawns = 0
    this.lastRespawnAt = Number.NEGATIVE_INFINITY
  }

  private send(message: DaemonRequest): boolean {
    const { socket } = this
    if (!socket || socket.destroyed) return false
    socket.write(encodeFrame(message))
    return true
  }

  /** The answer, which `read` sees before any later message; null when none came in time or the connection was lost. */
  private request(
    message: DaemonRequest,
    timeoutMs = REQUEST_TIMEOUT_MS,
    read?: (reply: DaemonMessage | null) => void,
  ): Promise<DaemonMessage | null> {
    const id = ++this.lastRequestId
    return new Promise((resolve) => {
      const answer = (reply: DaemonMessage | null) => {
        clearTimeout(timer)
        this.replies.delete(id)
        read?.(reply)
        resolve(reply)
      }
      const timer = setTimeout(() => answer(null), timeoutMs)
      this.replies.set(id, answer)
      if (!this.send({ ...message, id })) answer(null)
    })
  }

  /** Takes over this profile's sessions before the output that follows the list; false when none came. */
  private async listSessions(take: (sessions: ListedSession[]) => void): Promise<boolean> {
    const { profile } = this.deps
    let listed = false
    const ask = () =>
      this.request({ op: 'list', profile }, LIST_TIMEOUT_MS, (reply) => {
        const sessions = sessionsOf(reply)
        if (!sessions) return
        listed = true
        take(sessions.filter((session) => isOf(profile, session)))
      })
    await ask()
    if (!listed) await ask()
    return listed
  }

  private adopt({ paneId, buffer, modes, total }: ListedSession): void {
    this.known.add(paneId)
    this.earlier.set(paneId, total - (this.flows.get(paneId)?.total ?? 0))
    const copy = new ReplayBuffer(MAX_BUFFER)
    copy.push(buffer)
    this.buffers.set(paneId, copy)
    if (modes) this.adoptedModes.set(paneId, modes)
  }

  private handle(message: DaemonMessage): void {
    const answer = typeof message.id === 'number' && this.replies.get(message.id)
    if (answer) {
      answer(message)
      return
    }
    const paneId = String(message.paneId)
    switch (message.ev) {
      case 'data': {
        if (!this.known.has(paneId)) break
        const data = String(message.data)
        this.buffers.get(paneId)?.push(data)
        this.flowFor(paneId).push(data)
        break
      }
      case 'launched':
        this.deps.launched(paneId)
        break
      case 'exit':
        this.finishPane(paneId, {
          exitCode: typeof message.exitCode === 'number' ? message.exitCode : 0,
          ...(typeof message.signal === 'string' && { signal: message.signal }),
        })
        break
      case 'spawnError':
        this.known.delete(paneId)
        this.deps.emit('pty:data', { paneId, data: spawnFailureNote(message.message || '?') })
        break
    }
  }

  private flowFor(paneId: string): PaneFlow {
    let flow = this.flows.get(paneId)
    if (!flow) {
      flow = new PaneFlow({
        send: (data, seq) => this.deps.emit('pty:data', { paneId, data, seq }),
        pause: () => this.send({ op: 'pause', paneId }),
        resume: () => this.send({ op: 'resume', paneId }),
      })
      this.flows.set(paneId, flow)
    }
    return flow
  }

  private finishPane(paneId: string, end: Omit<PtyExitEvent, 'paneId'>): void {
    this.flows.get(paneId)?.dispose()
    this.known.delete(paneId)
    const { flows, earlier, pendingSpawns, buffers, adoptedModes, adoptedOutput } = this
    for (const state of [flows, earlier, pendingSpawns, buffers, adoptedModes, adoptedOutput]) state.delete(paneId)
    this.unsentKills.delete(paneId)
    this.deps.emit('pty:exit', { paneId, ...end })
  }

  private scheduleReconnect(): void {
    if (this.closed || this.reconnectTimer || this.reconnecting) return
    if (this.reconnectTries >= RECONNECT_MAX_TRIES) {
      for (const paneId of [...this.pendingSpawns.keys()]) {
        this.deps.emit('pty:data', { paneId, data: DAEMON_GIVE_UP_NOTE })
        this.finishPane(paneId, { exitCode: 1 })
      }
      return
    }
    this.reconnectTries++
    this.reconnectTimer = setTimeout(() => void this.reconnect(), RECONNECT_INTERVAL_MS)
  }

  private async reconnect(): Promise<void> {
    this.reconnectTimer = undefined
    this.reconnecting = true
    try {
      if (!this.closed && !this.socket) await this.tryReconnect()
    } catch (error) {
      console.error('[ptyd] reconnect:', error)
    } finally {
      this.reconnecting = false
      if (!this.socket) this.scheduleReconnect()
    }
  }

  private async tryReconnect(): Promise<void> {
    const link = await this.findDaemon()
    if (this.closed) return void link?.socket.destroy()
    if (!link) return this.restartDaemon()
    this.attach(link)
    const listed = await this.listSessions((sessions) => this.reconcile(sessions))
    if (!listed) link.socket.destroy() // the 'close' handler reconnects
  }

  private restartDaemon(): void {
    const now = performance.now()
    if (this.respawns >= MAX_DAEMON_RESPAWNS || now - this.lastRespawnAt <= SPAWN_CONNECT_DEADLINE_MS) return
    if (pidAlive(readInfo()?.pid)) return
    this.respawns++
    this.lastRespawnAt = now
    spawnDaemon(this.deps.daemonScript, this.deps.appVersion)
  }

  /** Brings the panes in line with what the daemon still runs. */
  private reconcile(sessions: ListedSession[]): void {
    const listed = new Set(sessions.map(({ paneId }) => paneId))
    for (const paneId of [...this.known]) {
      if (listed.has(paneId) || this.pendingSpawns.has(paneId)) continue
      if (this.unsentKills.has(paneId)) {
        this.finishPane(paneId, { exitCode: 0 })
        continue
      }
      this.deps.emit('pty:data', { paneId, data: DAEMON_RESTARTED_NOTE })
      this.finishPane(paneId, { exitCode: 1, interrupted: true })
    }
    for (const session of sessions) {
      this.adopt(session)
      this.pendingSpawns.delete(session.paneId)
    }
    for (const paneId of this.unsentKills) if (this.send({ op: 'kill', paneId })) this.unsentKills.delete(paneId)
    for (const [paneId, spec] of this.pendingSpawns) {
      if (this.send({ op: 'spawn', spec })) this.pendingSpawns.delete(paneId)
    }
  }
}
