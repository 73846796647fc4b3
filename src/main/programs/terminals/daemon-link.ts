import { spawn } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import { createConnection, type Socket } from 'node:net'
import {
  clientProof,
  DAEMON_AUTH_VERSION,
  type DaemonInfo,
  type DaemonReply,
  DEFAULT_PROFILE,
  daemonPaths,
  type Hello,
  type ListedSession,
  newNonce,
  proofEqual,
  serverProof,
} from '#daemon/terminals'
import { pidAlive } from '#main/base/platform'
import { encodeFrame, NdjsonDecoder } from '#shared/platform'

/** A daemon on the same machine answers in a few milliseconds; start-up waits for this. */
const CONNECT_TIMEOUT_MS = 800

/** How long the daemon may take to answer a request that needs no work. */
export const REQUEST_TIMEOUT_MS = 3000

/** A connection whose hello was accepted. */
export interface DaemonLink {
  socket: Socket
  pid: number
  /** the application version that the daemon was started for */
  version: string
  /** Hands over every message from the hello's answer on, those that came with it too. */
  listen(handler: (message: DaemonMessage) => void): void
}

/** Anything the daemon sends: an answer or an event. */
export type DaemonMessage = Record<string, unknown>

/** `ptyd.json` of the data folder; null when it names no daemon. */
export function readInfo(): DaemonInfo | null {
  try {
    const info = JSON.parse(readFileSync(daemonPaths().info, 'utf8')) as Partial<DaemonInfo> | null
    return isText(info?.pipe) && isText(info?.token) ? (info as DaemonInfo) : null
  } catch {
    return null
  }
}

/** Connects and says hello; null when the daemon is gone, silent or not the one that the file names. */
export function tryConnect(info: DaemonInfo, profile: string): Promise<DaemonLink | null> {
  return new Promise((resolve) => {
    const { token } = info
    const nonce = info.auth >= DAEMON_AUTH_VERSION ? newNonce() : undefined
    const hello: Hello = nonce
      ? { op: 'hello', id: 0, nonce, proof: clientProof(token, nonce), profile }
      : { op: 'hello', id: 0, token, profile }

    const socket = createConnection(info.pipe)
    const decoder = new NdjsonDecoder()
    const early: DaemonMessage[] = []
    let handle = (message: DaemonMessage) => {
      if (message.id !== 0 || message.ok !== true) return
      if (nonce && !proofEqual(message.proof, serverProof(token, nonce))) return fail()
      clearTimeout(timer)
      socket.off('close', fail)
      handle = (next) => early.push(next)
      resolve({
        socket,
        pid: info.pid,
        version: isText(message.version) ? message.version : '0.0.0',
        listen(handler) {
          handle = handler
          for (const next of early.splice(0)) handler(next)
        },
      })
    }
    const fail = () => {
      clearTimeout(timer)
      socket.destroy()
      resolve(null)
    }
    const timer = setTimeout(fail, CONNECT_TIMEOUT_MS)
    socket.on('error', () => {}) // 'close' follows
    socket.once('close', fail)
    socket.once('connect', () => socket.write(encodeFrame(hello)))
    socket.on('data', (chunk) => {
      for (const message of decoder.push(chunk))
        if (message && typeof message === 'object') handle(message as DaemonMessage)
    })
  })
}

/** Whether the daemon serves another profile than this one; null when it does not tell. */
export function hasForeignSessions({ socket, listen }: DaemonLink, profile: string): Promise<boolean | null> {
  return new Promise((resolve) => {
    const answer = (foreign: boolean | null) => {
      clearTimeout(timer)
      resolve(foreign)
    }
    const timer = setTimeout(() => answer(null), REQUEST_TIMEOUT_MS)
    socket.once('close', () => answer(null))
    listen((message) => {
      if (message.id !== 1) return
      const sessions = sessionsOf(message)
      answer(sessions?.some((session) => !isOf(profile, session)) ?? null)
    })
    socket.write(encodeFrame({ op: 'list', id: 1 }))
  })
}

/** The sessions of a list answer; null when it is none. */
export function sessionsOf(reply: DaemonMessage | DaemonReply | null): ListedSession[] | null {
  return Array.isArray(reply?.sessions) ? reply.sessions : null
}

export const isOf = (profile: string, session: ListedSession): boolean =>
  (session.profile || DEFAULT_PROFILE) === profile

/** Starts the daemon away from this process, which it is to outlive. */
export function spawnDaemon(script: string, appVersion: string): void {
  const daemon = spawn(process.execPath, [script], {
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    env: { ...process.env, YELTO_PTYD_VERSION: appVersion },
  })
  daemon.on('error', (error) => console.error('[ptyd] не удалось запустить демон:', error))
  daemon.unref()
}

/** Removes the file of a daemon that is gone, while the daemon is switched off. */
export function cleanupStaleDaemonInfo(): void {
  try {
    const { info } = daemonPaths()
    const text = readFileSync(info, 'utf8')
    const { pid } = JSON.parse(text) as Partial<DaemonInfo>
    if (pidAlive(pid) || readFileSync(info, 'utf8') !== text) return
    rmSync(info)
  } catch {} // no file, or one that the next daemon replaces
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
