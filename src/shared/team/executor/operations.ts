/** The executor's folder in the profile's, and the file in it that is locked while the executor runs. */
export const EXECUTOR_FOLDER = 'execution'
export const EXECUTOR_LOCK = 'owner.sqlite'

/** How the main process reaches the executor: the content of `endpoint.json`. */
export interface ExecutorEndpoint {
  version: 1
  host: '127.0.0.1'
  port: number
  /** 64 hexadecimal digits, new at every start */
  token: string
  /** names this run of the executor */
  instance: string
  pid: number
  /** The build of the application that it came with; early ones tell its version, or nothing. */
  app?: string
}

export const OPERATION_STATES = ['running', 'complete', 'rejected', 'unknown', 'reviewed'] as const

/**
 * - `rejected`: refused before it had any effect.
 * - `unknown`: nobody knows what it did. It is never run again by itself.
 * - `reviewed`: the user has looked into an unknown one.
 */
export type OperationState = (typeof OPERATION_STATES)[number]

/** A command for the executor. Sent again with the same id, it only brings the receipt of the first time. */
export interface ExecutionRequest {
  id: string
  /** The target. It takes one command at a time. */
  scope: string
  kind: string
  input: unknown
}

export interface ExecutionSummary {
  id: string
  scope: string
  kind: string
  /** of scope, kind and input */
  digest: string
  state: OperationState
  createdAt: number
  updatedAt: number
  /** why it ended so */
  message?: string
}

/** The receipt of a command. */
export interface ExecutionOperation extends ExecutionSummary {
  input: unknown
  result?: unknown
}

/** An entry of the executor's log. */
export interface ExecutionEvent {
  sequence: number
  /** or `stream:` and the name of a stream, for what belongs to no operation */
  operationId: string
  type: string
  at: number
  value: unknown
}

export interface ExecutionEvents {
  events: ExecutionEvent[]
  /** to go on from */
  cursor: number
  more: boolean
}
