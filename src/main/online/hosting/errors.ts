import { messageOf } from '#shared/base'

const COLOURS = /\x1b\[[\d;]*[a-z]|\r/gi

/** What a build or an app has said for a terminal, without its colours: neither pages nor agents would show them. */
export const plainLog = (said: string): string => said.replace(COLOURS, '')

/** A hosting failure with a code for programs and a message for people. */
export class HostError extends Error {
  override name = 'HostError'
  readonly code: string
  readonly log: string

  constructor(code: string, message: string, log = '') {
    super(message)
    this.code = code
    this.log = plainLog(log)
  }
}

export type SshFailure = 'hostkey' | 'keyfile' | 'auth' | 'network' | 'timeout' | 'remote'

export class SshError extends Error {
  override name = 'SshError'
  readonly kind: SshFailure
  /** What ssh itself said. */
  readonly detail: string

  constructor(kind: SshFailure, message: string, detail = '') {
    super(message)
    this.kind = kind
    this.detail = detail
  }
}

export class CloudError extends Error {
  override name = 'CloudError'
  readonly code: string
  /** The HTTP status; 0 without an answer. */
  readonly status: number

  constructor(code: string, message: string, status = 0) {
    super(message)
    this.code = code
    this.status = status
  }
}

/** The same failure with what its log said last. */
export function withLog(error: unknown, lines = 60): Error {
  const { log, detail } = error as { log?: unknown; detail?: unknown }
  const said = String(log || detail || '').trim()
  const tail = said.split('\n').slice(-lines).join('\n')
  return new Error(said ? `${messageOf(error)}\n--- журнал ---\n${tail}` : messageOf(error))
}
