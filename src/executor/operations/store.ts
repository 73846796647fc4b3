import type { Database } from 'better-sqlite3'
import { sha256 } from '#shared/platform'
import {
  type ExecutionEvent,
  type ExecutionEvents,
  type ExecutionOperation,
  type ExecutionRequest,
  type ExecutionSummary,
  isStop,
  type OperationState,
} from '#shared/team/executor'
import { isUuid } from '#shared/team/tasks'
import { EventLog, isEventType } from './event-log.ts'
import { lockFolder, openOperations, ownFolder, setDamagedAside } from './folder.ts'

/** Bytes of one value as JSON. */
export const MOST_JSON = 1_000_000
export const MOST_MESSAGE = 2000
const SCOPE = /^[a-zA-Z0-9][a-zA-Z0-9_.:-]{0,159}$/
const STREAM = /^[a-z][a-zA-Z0-9.:-]{0,159}$/
/** Streams carry every piece of an answer, and only a main process that is connected, or will be soon, reads them. */
const STREAMED_KEPT = 20_000
const STREAMED_AT_ONCE = 1000

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS operations (
    id TEXT PRIMARY KEY,
    scope TEXT NOT NULL,
    kind TEXT NOT NULL,
    input TEXT NOT NULL,
    digest TEXT NOT NULL,
    state TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    result TEXT,
    message TEXT
  );
  CREATE INDEX IF NOT EXISTS operations_scope ON operations (scope, state);`

interface SummaryRow {
  id: string
  scope: string
  kind: string
  digest: string
  state: OperationState
  created_at: number
  updated_at: number
  message: string | null
}

interface OperationRow extends SummaryRow {
  input: string
  result: string | null
}

const summaryOf = ({
  created_at: createdAt,
  updated_at: updatedAt,
  message,
  ...row
}: SummaryRow): ExecutionSummary => ({
  ...row,
  createdAt,
  updatedAt,
  ...(message && { message }),
})

const operationOf = ({ input, result, ...row }: OperationRow): ExecutionOperation => ({
  ...summaryOf(row),
  input: JSON.parse(input),
  ...(result !== null && { result: JSON.parse(result) }),
})

function jsonOf(value: unknown): string {
  let json: string | undefined
  try {
    json = JSON.stringify(value)
  } catch {} // a circle, or a value that JSON doesn't know
  if (json === undefined || Buffer.byteLength(json) > MOST_JSON) {
    throw new Error('Данные операции должны быть JSON до 1 МБ')
  }
  return json
}

const digestOf = (scope: string, kind: string, input: string) =>
  sha256(JSON.stringify([scope, kind, JSON.parse(input)]))

const SUMMARY = 'id, scope, kind, digest, state, created_at, updated_at, message'

/**
 * The receipts of all commands and the log of what has happened. A command whose outcome nobody knows keeps its target
 * from others until that is settled.
 */
export class ExecutionStore {
  /** the real path */
  readonly directory: string
  /** Where the receipts of an earlier executor lie that were found damaged. */
  readonly damaged?: string
  /** What the log has up to here a client has read. */
  heard = 0
  private readonly owner: Database
  private readonly database: Database
  private readonly log: EventLog
  /** Streams carry every piece of an answer: waiting for the disk each time would hold up the whole process. */
  private readonly streams: { database: Database; log: EventLog }
  private isClosed = false

  constructor(directory: string) {
    this.directory = ownFolder(directory)
    this.owner = lockFolder(this.directory)
    const opened: Database[] = [this.owner]
    const open = (synchronous: 'FULL' | 'NORMAL') => {
      const database = openOperations(this.directory, synchronous)
      opened.unshift(database)
      return database
    }
    try {
      this.damaged = setDamagedAside(this.directory)
      this.database = open('FULL')
      this.database.exec(SCHEMA)
      this.log = new EventLog(this.database)
      this.settleInterrupted()
      const streams = open('NORMAL')
      this.streams = { database: streams, log: new EventLog(streams) }
    } catch (error) {
      for (const database of opened) database.close()
      throw error
    }
  }

  /** `fresh` is false for a request that was made before: its receipt is the answer. */
  claim({ id, scope, kind, input }: ExecutionRequest): { fresh: boolean; operation: ExecutionOperation } {
    if (
      !isUuid(id) ||
      typeof scope !== 'string' ||
      !SCOPE.test(scope) ||
      typeof kind !== 'string' ||
      !isEventType(kind)
    ) {
      throw new Error('Некорректный запрос исполнителя')
    }
    const json = jsonOf(input)
    const digest = digestOf(scope, kind, json)
    return this.write(() => {
      const known = this.get(id)
      if (known) {
        if (known.digest !== digest) throw new Error('ID операции уже использован для другого запроса')
        return { fresh: false, operation: known }
      }
      const open = "SELECT 1 FROM operations WHERE scope = ? AND state IN ('running', 'unknown')"
      if (this.database.prepare(open).get(scope)) {
        throw new Error('У этой цели есть выполняющаяся операция или неизвестный исход. Сначала выполните сверку.')
      }
      const now = Date.now()
      this.database
        .prepare(
          `INSERT INTO operations (id, scope, kind, input, digest, state, created_at, updated_at)
           VALUES (?, ?, ?, ?, ?, 'running', ?, ?)`,
        )
        .run(id, scope, kind, json, digest, now, now)
      this.log.append(id, 'operation.accepted', JSON.stringify({ kind, digest }))
      return { fresh: true, operation: this.require(id) }
    })
  }

  get(id: string): ExecutionOperation | undefined {
    const row = this.database.prepare<[string], OperationRow>('SELECT * FROM operations WHERE id = ?').get(id)
    return row && operationOf(row)
  }

  /** The newest first, but before them those that keep their targets from other commands, whatever their age. */
  list(scope = ''): ExecutionSummary[] {
    return this.database
      .prepare<[string, string], SummaryRow>(
        `SELECT ${SUMMARY} FROM operations WHERE ? = '' OR scope = ?
         ORDER BY state = 'unknown' DESC, created_at DESC, rowid DESC LIMIT 500`,
      )
      .all(scope, scope)
      .map(summaryOf)
  }

  /** Of an operation that is running. */
  event(id: string, type: string, value: unknown): ExecutionEvent {
    const json = jsonOf(value)
    return this.write(() => {
      if (!isEventType(type) || this.get(id)?.state !== 'running') throw new Error('Операция уже не выполняется')
      return this.log.append(id, type, json)
    })
  }

  /** What belongs to no operation. */
  publish(stream: string, type: string, value: unknown): ExecutionEvent {
    if (!STREAM.test(stream) || !isEventType(type)) throw new Error('Некорректное событие исполнителя')
    const event = this.streams.log.append(`stream:${stream}`, type, jsonOf(value))
    if (event.sequence % STREAMED_AT_ONCE === 0) this.streams.log.dropStreamed(event.sequence - STREAMED_KEPT)
    return event
  }

  finish(id: string, state: OperationState, result?: unknown, message = ''): ExecutionOperation {
    return this.write(() => this.settle(id, state, result, message))
  }

  events(after = 0, limit = 250): ExecutionEvents {
    const events = this.log.read(after, limit)
    this.heard = Math.max(this.heard, after)
    return events
  }

  cursor(): number {
    return this.log.cursor()
  }

  close(): void {
    if (this.isClosed) return
    this.isClosed = true
    try {
      this.streams.database.close()
      this.database.close()
    } finally {
      this.owner.close()
    }
  }

  private require(id: string): ExecutionOperation {
    const operation = this.get(id)
    if (!operation) throw new Error('Операция не найдена')
    return operation
  }

  private write<T>(work: () => T): T {
    return this.database.transaction(work).immediate()
  }

  private settle(id: string, state: OperationState, result: unknown, message: string): ExecutionOperation {
    if (!['running', 'unknown'].includes(this.get(id)?.state ?? '')) {
      throw new Error('Операция уже завершена или не существует')
    }
    if (message.length > MOST_MESSAGE) throw new Error('Сообщение слишком длинное')
    const json = result === undefined ? null : jsonOf(result)
    this.database
      .prepare('UPDATE operations SET state = ?, result = ?, message = ?, updated_at = ? WHERE id = ?')
      .run(state, json, message || null, Date.now(), id)
    this.log.append(id, `operation.${state}`, JSON.stringify({ message, hasResult: json !== null }))
    return this.require(id)
  }

  /** What the last executor was doing when it ended. */
  private settleInterrupted() {
    const message = 'Исполнитель перезапущен. Исход требует сверки; автоматического повтора нет.'
    const stopped = 'Исполнитель завершился, и с ним всё, что он выполнял.'
    this.write(() => {
      const open = this.database.prepare<[], Pick<ExecutionSummary, 'id' | 'kind' | 'state'>>(
        "SELECT id, kind, state FROM operations WHERE state IN ('running', 'unknown')",
      )
      for (const { id, kind, state } of open.all()) {
        // In doubt, it would keep the user from his next stop.
        if (isStop(kind)) this.settle(id, 'complete', undefined, stopped)
        else if (state === 'running') this.settle(id, 'unknown', undefined, message)
      }
    })
  }
}
