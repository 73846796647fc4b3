import type { Socket } from 'node:net'
import type { DaemonRequest } from '#daemon/terminals'
import { pidAlive } from '#main/base/platform'
import { encodeFrame } from '#shared/platform'
import {
  type DaemonLink,
  type DaemonMessage,
  hasForeignSessions,
  REQUEST_TIMEOUT_MS,
  readInfo,
  spawnDaemon,
  tryConnect,
} from './daemon-link.ts'

/** How long to wait for a new daemon to listen, for an old one to close, and between two starts. */
const SPAWN_CONNECT_DEADLINE_MS = 5000
const SPAWN_POLL_MS = 150

/** 0 and 1 belong to the hello and the question for foreign sessions. */
const RETIRE_ID = 2

/** A lost daemon is looked for during about a minute. */
const RECONNECT_INTERVAL_MS = 2000
const RECONNECT_MAX_TRIES = 30

/** A daemon that keeps dying is not started for ever … */
const MAX_DAEMON_RESPAWNS = 3
/** … and one that has lived this long is taken as sound. */
const STABLE_DAEMON_MS = 60_000

/** A daemon from which nothing has come for so long after a message is asked for a sign of life, time and again … */
export const DAEMON_SILENCE_MS = 10_000
/** … and is ended without one. The programs of all panes end with it, so it gets more time than any load takes. */
const DAEMON_HANGS_MS = 70_000
/** A machine that wakes from its sleep or is overloaded makes this process late as well: then silence says nothing. */
const LATE_MS = 1000

export interface ConnectionDeps {
  /** the daemon's program, which lies beside the main process's */
  daemonScript: string
  appVersion: string
  /** the profile that this process serves */
  profile: string
}

export interface ConnectionEvents {
  /** A message that answers no request. */
  message(message: DaemonMessage): void
  connected(): void
  /** The daemon was found again, perhaps another one: false when it does not tell what it runs. */
  regained(): Promise<boolean>
  /** The daemon is looked for no longer. */
  gaveUp(): void
}

/** The way to the terminal daemon: finds or starts it, and looks for it again when it is lost. */
export class DaemonConnection {
  private socket: Socket | undefined
  private pid = 0
  /** runs from a message to the daemon until anything comes from it */
  private silence: NodeJS.Timeout | undefined

  private lastRequestId = RETIRE_ID
  private readonly replies = new Map<number, (reply: DaemonMessage | null) => void>()

  private tries = 0
  private timer: NodeJS.Timeout | undefined
  private reconnecting = false
  private respawns = 0
  private lastRespawnAt = Number.NEGATIVE_INFINITY
  private stableTimer: NodeJS.Timeout | undefined
  private closed = false

  constructor(
    private readonly deps: ConnectionDeps,
    private readonly events: ConnectionEvents,
  ) {}

  get isClosed(): boolean {
    return this.closed
  }

  /** The daemon is still being asked what it runs. */
  get isReconnecting(): boolean {
    return this.reconnecting
  }

  /** False when there is no daemon of this version. */
  async open(): Promise<boolean> {
    // A daemon that answered too late at first may be the one that is found after the start.
    let link = (await this.find()) ?? (await this.start())
    if (link && link.version !== this.deps.appVersion) {
      link = (await this.retire(link)) ? await this.start() : null
    }
    if (link) this.attach(link)
    return link !== null
  }

  /** Disconnects for good; the daemon runs on. */
  close(): void {
    this.closed = true
    clearTimeout(this.stableTimer)
    clearTimeout(this.timer)
    clearTimeout(this.silence)
    this.socket?.destroy()
  }

  send(message: DaemonRequest): boolean {
    const { socket } = this
    if (!socket || socket.destroyed) return false
    socket.write(encodeFrame(message))
    this.silence ??= this.awaitSign(0)
    return true
  }

  /** The answer, which `read` sees before any later message; null when none came in time or the connection was lost. */
  request(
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

  /** Begins anew with the daemon, as after a lost connection. */
  renew(): void {
    this.socket?.destroy() // its 'close' handler reconnects
  }

  /** Something waits for the daemon: looks for it, even when that was given up. */
  seek(): void {
    if (this.tries >= RECONNECT_MAX_TRIES && !this.timer && !this.reconnecting) {
      this.tries = 0
      this.forgetRespawns()
    }
    this.scheduleReconnect()
  }

  private async find(): Promise<DaemonLink | null> {
    const info = readInfo()
    return info && tryConnect(info, this.deps.profile)
  }

  private async start(): Promise<DaemonLink | null> {
    spawnDaemon(this.deps.daemonScript, this.deps.appVersion)
    const deadline = performance.now() + SPAWN_CONNECT_DEADLINE_MS
    while (performance.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, SPAWN_POLL_MS))
      const link = await this.find()
      if (link) return link
    }
    return null
  }

  /**
   * Ends a daemon of another version; answers whether it has gone. While another profile may need it, only this profile's
   * programs end there: agents of the last run would work on beside those that now go on with their conversations.
   */
  private async retire(link: DaemonLink): Promise<boolean> {
    const { socket } = link
    const { profile } = this.deps
    const isNeeded = (await hasForeignSessions(link, profile)) !== false
    if (socket.destroyed) return false
    return new Promise((resolve) => {
      const end = (hasGone: boolean) => {
        clearTimeout(timer)
        resolve(hasGone)
        socket.destroy()
      }
      const timer = setTimeout(() => end(false), SPAWN_CONNECT_DEADLINE_MS)
      socket.once('close', () => end(!isNeeded))
      link.listen(({ id }) => {
        if (id === RETIRE_ID) end(false)
      })
      socket.write(encodeFrame(isNeeded ? { op: 'shutdown', id: RETIRE_ID, profile } : { op: 'shutdown' }))
    })
  }

  private heard(): void {
    clearTimeout(this.silence)
    this.silence = undefined
  }

  /** A daemon that is there and does nothing would leave panes that look alive and take no key; another can replace it. */
  private awaitSign(silentMs: number): NodeJS.Timeout {
    const due = performance.now() + DAEMON_SILENCE_MS
    const look = () => {
      const silent = performance.now() - due < LATE_MS ? silentMs + DAEMON_SILENCE_MS : silentMs
      if (silent >= DAEMON_HANGS_MS) return this.endHanging()
      this.silence = this.awaitSign(silent)
      void this.request({ op: 'ping' })
    }
    return setTimeout(look, DAEMON_SILENCE_MS).unref()
  }

  private endHanging(): void {
    console.error('[ptyd] служба терминалов не отвечает и завершена:', this.pid)
    try {
      process.kill(this.pid, 'SIGKILL')
    } catch {} // it has just ended
  }

  private attach({ socket, listen, pid }: DaemonLink): void {
    this.socket = socket
    this.pid = pid
    this.heard()
    this.tries = 0
    clearTimeout(this.stableTimer)
    this.stableTimer = setTimeout(() => this.forgetRespawns(), STABLE_DAEMON_MS).unref()
    socket.once('close', () => this.lost(socket))
    listen((message) => {
      this.heard()
      const answer = typeof message.id === 'number' && this.replies.get(message.id)
      if (answer) answer(message)
      else this.events.message(message)
    })
    this.events.connected()
  }

  private lost(socket: Socket): void {
    if (socket !== this.socket) return
    this.socket = undefined
    this.heard()
    clearTimeout(this.stableTimer)
    for (const answer of [...this.replies.values()]) answer(null)
    this.scheduleReconnect()
  }

  private forgetRespawns(): void {
    this.respawns = 0
    this.lastRespawnAt = Number.NEGATIVE_INFINITY
  }

  private scheduleReconnect(): void {
    if (this.closed || this.timer || this.reconnecting) return
    if (this.tries >= RECONNECT_MAX_TRIES) {
      this.events.gaveUp()
      return
    }
    this.tries++
    this.timer = setTimeout(() => void this.reconnect(), RECONNECT_INTERVAL_MS)
  }

  private async reconnect(): Promise<void> {
    this.timer = undefined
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
    const link = await this.find()
    if (this.closed) return void link?.socket.destroy()
    if (!link) return this.respawn()
    this.attach(link)
    if (!(await this.events.regained())) this.renew()
  }

  private respawn(): void {
    const now = performance.now()
    if (this.respawns >= MAX_DAEMON_RESPAWNS || now - this.lastRespawnAt <= SPAWN_CONNECT_DEADLINE_MS) return
    if (pidAlive(readInfo()?.pid)) return
    this.respawns++
    this.lastRespawnAt = now
    spawnDaemon(this.deps.daemonScript, this.deps.appVersion)
  }
}
