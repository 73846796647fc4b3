import {
  type DaemonRequest,
  KILL_DEADLINE_MS,
  type ListedSession,
  MAX_BUFFER,
  PaneFlow,
  type PtySpawnSpec,
  ReplayBuffer,
} from '#daemon/terminals'
import type { PtyExitEvent } from '#shared/programs/terminals'
import type { AdoptedOutput } from './adopted-output.ts'
import type { BackendDeps, PtyBackend, SpawnExtras, SpawnOptions } from './backend.ts'
import { type ConnectionDeps, DaemonConnection } from './daemon-connection.ts'
import { type DaemonMessage, isOf, sessionsOf } from './daemon-link.ts'
import { DAEMON_GIVE_UP_NOTE, DAEMON_RESTARTED_NOTE, spawnFailureNote } from './notes.ts'

/** The list carries the replay buffers of all panes; it is asked for twice. */
export const LIST_TIMEOUT_MS = 8000

export interface DaemonPtyDeps extends BackendDeps, ConnectionDeps {}

/** A pane whose program runs in the daemon, or is to start there, until its end was reported. */
interface PaneRecord {
  /** a copy of the daemon's replay buffer, for reads that cannot wait */
  buffer: ReplayBuffer
  flow: PaneFlow
  /** characters that the daemon counts and the flow doesn't: printed before this process came */
  earlier: number
  /** what an adopted program had printed, and the sequence that brings a fresh terminal into its modes; the pane has both */
  adopted?: { output: AdoptedOutput; modes: string }
  /** the daemon is away; what is typed meanwhile follows the start */
  waiting?: { spec: PtySpawnSpec; typed: DaemonRequest[] }
  /**
   * The program is to end. What is typed now would be lost with it, and it must not run on unseen when the daemon was away or
   * the connection was lost with that order.
   */
  killed?: boolean
}

/** Has the terminal daemon run the programs of panes, so that they outlive this process. */
export class DaemonPty implements PtyBackend {
  /** The panes found in the daemon at the start. */
  adopted: string[] = []

  private readonly panes = new Map<string, PaneRecord>()
  private readonly connection: DaemonConnection
  /** The application ends. A program that the daemon got now would go on unseen. */
  private isEnding = false

  constructor(private readonly deps: DaemonPtyDeps) {
    this.connection = new DaemonConnection(deps, {
      message: (message) => this.handle(message),
      connected: () => {
        // The daemon has resumed the panes that the lost connection paused; the flows must forget those pauses.
        for (const { flow } of this.panes.values()) flow.resetFlow()
      },
      regained: () => this.listSessions((sessions) => this.reconcile(sessions)),
      gaveUp: () => {
        // A running program can't be reached any more, and may still be found when the user restarts its pane.
        for (const [paneId, { waiting, killed }] of [...this.panes]) {
          if (!killed) this.deps.emit('pty:data', { paneId, data: DAEMON_GIVE_UP_NOTE })
          this.finishPane(paneId, {
            exitCode: killed ? 0 : 1,
            ...(!waiting && !killed && { interrupted: true }),
          })
        }
      },
    })
  }

  /** Finds or starts the daemon and adopts this profile's sessions; false when terminals must run in this process. */
  async connect(): Promise<boolean> {
    if (!(await this.connection.open())) return false
    const listed = await this.listSessions((sessions) => {
      for (const session of sessions) {
        const { paneId, buffer, sizes, total, saved, modes } = session
        const savedTo = saved === undefined ? undefined : Math.max(0, buffer.length - (total - saved))
        const output = { buffer, sizes: Array.isArray(sizes) ? sizes : [], savedTo }
        this.adopt(session).adopted = { output, modes: modes || '' }
        this.adopted.push(paneId)
      }
    })
    // Panes wait until it tells what it runs: a second program would start beside that of the last run.
    if (!listed) this.connection.renew()
    return true
  }

  /** The sequence that brings a fresh terminal into the modes of an adopted pane. */
  getAdoptedModes(paneId: string): string {
    return this.panes.get(paneId)?.adopted?.modes ?? ''
  }

  /** The output of an adopted pane as it was listed, without what came since; given out once. */
  takeAdopted(paneId: string): AdoptedOutput {
    const nothing: AdoptedOutput = { buffer: '', sizes: [] }
    const adopted = this.panes.get(paneId)?.adopted
    if (!adopted) return nothing
    const { output } = adopted
    adopted.output = nothing
    return output
  }

  has(paneId: string): boolean {
    return this.panes.has(paneId)
  }

  async activeCount(): Promise<number> {
    const pong = await this.connection.request({ op: 'ping' })
    if (typeof pong?.sessions === 'number') return pong.sessions
    return (await this.sessions()).length
  }

  async runsFor(profile: string): Promise<boolean> {
    return (await this.sessions(profile)).some((session) => isOf(profile, session))
  }

  private async sessions(profile?: string) {
    const sessions = sessionsOf(await this.connection.request({ op: 'list', profile }, LIST_TIMEOUT_MS))
    if (!sessions) throw new Error('Не удалось проверить текущие терминалы')
    return sessions
  }

  getBuffer(paneId: string): string {
    return this.panes.get(paneId)?.buffer.toString() ?? ''
  }

  ack(paneId: string, seq: number): void {
    this.panes.get(paneId)?.flow.ack(seq)
  }

  resetFlow(paneId: string): void {
    this.panes.get(paneId)?.flow.resetFlow()
  }

  spawn(options: SpawnOptions, extras: SpawnExtras): void {
    const { paneId } = options
    if (this.isEnding || this.connection.isClosed || this.panes.has(paneId)) return
    const spec = this.deps.buildSpawnSpec(options, this.deps.getSettings(), extras)
    const pane = this.add(paneId)
    if (!this.connection.isReconnecting && this.connection.send({ op: 'spawn', spec })) return
    pane.waiting = { spec, typed: [] }
    this.connection.seek()
  }

  write(paneId: string, data: string | Buffer): void {
    const message: DaemonRequest =
      typeof data === 'string' ? { op: 'write', paneId, data } : { op: 'write', paneId, bytes: data.toString('base64') }
    const waiting = this.panes.get(paneId)?.waiting
    if (waiting) waiting.typed.push(message)
    else this.connection.send(message)
  }

  sendText(paneId: string, text: string, enter: boolean): boolean {
    const pane = this.panes.get(paneId)
    if (!pane || pane.waiting || pane.killed) return false
    return this.connection.send({ op: 'sendText', paneId, text, enter })
  }

  resize(paneId: string, cols: number, rows: number): void {
    const waiting = this.panes.get(paneId)?.waiting
    if (waiting) Object.assign(waiting.spec, { cols, rows })
    else this.connection.send({ op: 'resize', paneId, cols, rows })
  }

  kill(paneId: string): void {
    const pane = this.panes.get(paneId)
    if (pane?.waiting) {
      this.finishPane(paneId, { exitCode: 0 })
      return
    }
    // Output that is still on its way goes on being numbered, so the flow stays until the exit.
    pane?.flow.dispose()
    this.connection.send({ op: 'kill', paneId })
    if (pane) pane.killed = true
  }

  killAll(): void {
    for (const paneId of [...this.panes.keys()]) this.kill(paneId)
    this.connection.send({ op: 'killAll', profile: this.deps.profile })
  }

  noteSaved(paneId: string, seq: number): void {
    const pane = this.panes.get(paneId)
    if (pane) this.connection.send({ op: 'saved', paneId, total: seq + pane.earlier })
  }

  linger(): void {
    this.connection.send({ op: 'linger' })
  }

  async shutdown(deadlineMs = KILL_DEADLINE_MS): Promise<void> {
    this.isEnding = true
    for (const { flow } of this.panes.values()) flow.dispose()
    await this.connection.request({ op: 'shutdown', profile: this.deps.profile }, deadlineMs)
    this.detach()
  }

  /** Disconnects for good; the programs run on in the daemon. */
  detach(): void {
    this.connection.close()
  }

  /** Takes over this profile's sessions before the output that follows the list; false when none came. */
  private async listSessions(take: (sessions: ListedSession[]) => void): Promise<boolean> {
    const { profile } = this.deps
    let listed = false
    const ask = () =>
      this.connection.request({ op: 'list', profile }, LIST_TIMEOUT_MS, (reply) => {
        const sessions = sessionsOf(reply)
        if (!sessions) return
        listed = true
        take(sessions.filter((session) => isOf(profile, session)))
      })
    await ask()
    if (!listed) await ask()
    return listed
  }

  private add(paneId: string): PaneRecord {
    const flow = new PaneFlow({
      send: (data, seq) => this.deps.emit('pty:data', { paneId, data, seq }),
      pause: () => this.connection.send({ op: 'pause', paneId }),
      resume: () => this.connection.send({ op: 'resume', paneId }),
    })
    const pane: PaneRecord = { buffer: new ReplayBuffer(MAX_BUFFER), flow, earlier: 0 }
    this.panes.set(paneId, pane)
    return pane
  }

  private adopt({ paneId, buffer, total }: ListedSession): PaneRecord {
    const pane = this.panes.get(paneId) ?? this.add(paneId)
    pane.earlier = total - pane.flow.total
    pane.buffer = new ReplayBuffer(MAX_BUFFER)
    pane.buffer.push(buffer)
    return pane
  }

  private handle(message: DaemonMessage): void {
    const paneId = String(message.paneId)
    switch (message.ev) {
      case 'data': {
        const pane = this.panes.get(paneId)
        const data = String(message.data)
        pane?.buffer.push(data)
        pane?.flow.push(data)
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
        this.panes.delete(paneId)
        this.deps.emit('pty:data', {
          paneId,
          data: spawnFailureNote(message.message || '?', this.deps.getSettings()),
        })
        break
    }
  }

  private finishPane(paneId: string, end: Omit<PtyExitEvent, 'paneId'>): void {
    this.panes.get(paneId)?.flow.dispose()
    this.panes.delete(paneId)
    this.deps.emit('pty:exit', { paneId, ...end })
  }

  /** Brings the panes in line with what the daemon still runs. */
  private reconcile(sessions: ListedSession[]): void {
    const listed = new Set(sessions.map(({ paneId }) => paneId))
    for (const [paneId, { waiting, killed }] of [...this.panes]) {
      if (listed.has(paneId) || waiting) continue
      if (killed) {
        this.finishPane(paneId, { exitCode: 0 })
        continue
      }
      this.deps.emit('pty:data', { paneId, data: DAEMON_RESTARTED_NOTE })
      this.finishPane(paneId, { exitCode: 1, interrupted: true })
    }
    for (const session of sessions) {
      const pane = this.adopt(session)
      const { paneId, modes, buffer } = session
      // Its program outlived the last run, and the list could not be had at the start.
      if (!pane.adopted && pane.flow.total === 0 && buffer) {
        this.deps.emit('pty:data', { paneId, data: `${modes || ''}${buffer}` })
        pane.adopted = { output: { buffer: '', sizes: [] }, modes: '' }
      }
      pane.waiting = undefined
      // The daemon may have told so while it was out of reach.
      if (!pane.killed) this.deps.launched(session.paneId)
    }
    for (const [paneId, pane] of this.panes) {
      if (pane.killed) this.connection.send({ op: 'kill', paneId })
      const { waiting } = pane
      if (!waiting || !this.connection.send({ op: 'spawn', spec: waiting.spec })) continue
      pane.waiting = undefined
      for (const message of waiting.typed) this.connection.send(message)
    }
  }
}
