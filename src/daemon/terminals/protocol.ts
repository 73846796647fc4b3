import type { ProgramEnd } from '#shared/programs/terminals'
import type { PtySpawnSpec } from './spec.ts'

// The wire between the terminal daemon and the application processes: one JSON object a line.

/** The profile of a hello or a spawn that names none. */
export const DEFAULT_PROFILE = 'default'

/** From character `at` of a session's buffer on, the output was written for a terminal of this size. */
export interface SizeMark {
  at: number
  cols: number
  rows: number
}

export interface ListedSession {
  paneId: string
  profile: string
  /** the latest output of the session */
  buffer: string
  /** ascending; the first covers the buffer from its start */
  sizes: SizeMark[]
  /** brings a fresh terminal into the session's modes; empty for initial modes */
  modes: string
  /** characters that the session has printed since its start; the buffer ends there */
  total: number
  /** up to which of them a client has saved the pane's history; missing before the first time */
  saved?: number
}

/** `ptyd.json`: where the daemon of a data folder is found, and its key. */
export interface DaemonInfo {
  pipe: string
  token: string
  pid: number
  version: string
  /** 2 and above: the daemon answers the nonce challenge */
  auth: number
  startedAt: number
}

export type Hello =
  | { op: 'hello'; id: 0; nonce: string; proof: string; profile: string }
  | { op: 'hello'; id: 0; token: string; profile: string }

/** Requests after the hello; `id` asks for the reply where one exists. */
export type DaemonRequest = { id?: number } & (
  | { op: 'spawn'; spec: PtySpawnSpec }
  | { op: 'write'; paneId: string; data: string }
  // Base64, in a field of its own: a daemon that knows only texts drops it instead of typing something else.
  | { op: 'write'; paneId: string; bytes: string }
  | { op: 'sendText'; paneId: string; text: string; enter: boolean }
  | { op: 'resize'; paneId: string; cols: number; rows: number }
  | { op: 'pause' | 'resume' | 'kill'; paneId: string }
  | { op: 'saved'; paneId: string; total: number }
  | { op: 'killAll' | 'list' | 'shutdown'; profile?: string }
  // The application goes, and nobody can start it again at once.
  | { op: 'linger' }
  | { op: 'ping' }
)

export interface DaemonReply {
  id?: number
  ok: boolean
  version?: string
  pid?: number
  proof?: string
  sessions?: ListedSession[] | number
}

export type DaemonEvent =
  | { ev: 'data'; paneId: string; data: string }
  | { ev: 'launched'; paneId: string }
  | ({ ev: 'exit'; paneId: string } & ProgramEnd)
  | { ev: 'spawnError'; paneId: string; message: string }
