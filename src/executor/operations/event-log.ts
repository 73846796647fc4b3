import type { Database } from 'better-sqlite3'
import type { ExecutionEvent, ExecutionEvents } from '#shared/team/executor'

const MOST_EVENTS = 500
const PAGE_BYTES = 2_000_000
const TYPE = /^[a-z][a-zA-Z0-9.:-]{0,79}$/

interface EventRow {
  sequence: number
  operation_id: string
  type: string
  at: number
  value: string
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS events (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT,
    operation_id TEXT NOT NULL,
    type TEXT NOT NULL,
    at INTEGER NOT NULL,
    value TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS events_operation ON events (operation_id, sequence);`

const isWhole = (value: number, from: number, to = Number.MAX_SAFE_INTEGER) =>
  Number.isSafeInteger(value) && value >= from && value <= to

export const isEventType = (type: string): boolean => TYPE.test(type)

/** What has happened, in order. A sequence number is never used twice. */
export class EventLog {
  private readonly insert
  private readonly after
  private readonly last
  private readonly drop

  constructor(database: Database) {
    database.exec(SCHEMA)
    this.insert = database.prepare<[string, string, number, string]>(
      'INSERT INTO events (operation_id, type, at, value) VALUES (?, ?, ?, ?)',
    )
    this.after = database.prepare<[number, number], EventRow>(
      'SELECT * FROM events WHERE sequence > ? ORDER BY sequence LIMIT ?',
    )
    this.drop = database.prepare<[number]>("DELETE FROM events WHERE sequence <= ? AND operation_id LIKE 'stream:%'")
    this.last = database.prepare<[], { sequence: number | null }>('SELECT MAX(sequence) AS sequence FROM events')
  }

  /** `json` is the value's text. */
  append(operationId: string, type: string, json: string): ExecutionEvent {
    const at = Date.now()
    const { lastInsertRowid } = this.insert.run(operationId, type, at, json)
    return { sequence: Number(lastInsertRowid), operationId, type, at, value: JSON.parse(json) }
  }

  read(after: number, limit: number): ExecutionEvents {
    if (!isWhole(after, 0) || !isWhole(limit, 1, MOST_EVENTS)) throw new Error('Некорректный курсор событий')
    const events: ExecutionEvent[] = []
    let bytes = 0
    let more = false
    for (const row of this.after.iterate(after, limit + 1)) {
      bytes += Buffer.byteLength(row.value)
      more = events.length === limit || (events.length > 0 && bytes > PAGE_BYTES)
      if (more) break
      const { sequence, operation_id: operationId, type, at, value } = row
      events.push({ sequence, operationId, type, at, value: JSON.parse(value) })
    }
    return { events, cursor: events.at(-1)?.sequence ?? after, more }
  }

  /** Up to this one. What belongs to operations stays. */
  dropStreamed(sequence: number): void {
    this.drop.run(sequence)
  }

  cursor(): number {
    return this.last.get()?.sequence ?? 0
  }
}
