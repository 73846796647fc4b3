// Codex writes into a session's file when a turn begins and how it ends, at the moment when it happens.

import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { objectOrEmpty, parsedOrNothing, textOrEmpty, twoDigits } from '#shared/base'
import { isoMs, readBytes, readRange } from '../scan.ts'
import { parseMeta, sourceOf } from './format.ts'
import { codexSessionsDir, HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'

const DAY_MS = 86_400_000
/** Of a file that is read for the first time only its end counts. */
const TAIL_BYTES = 1_048_576
const CHUNK_BYTES = 1_048_576
const LF = 0x0a
/** The kind of a line stands at its beginning. */
const HEAD_LENGTH = 320
const TURN_EVENT = /"type":"event_msg","payload":\{"type":"(?:task|turn)_(started|complete|aborted)"/
const PLAN_MADE = /"type":"event_msg","payload":\{"type":"item_completed",[^{]*"item":\{"type":"Plan"/

/** When a version 7 id was made; it begins with the time in ms. */
function uuidv7Time(id: string): number | undefined {
  const digits = id.replaceAll('-', '').slice(0, 12)
  return id[14] === '7' && /^[0-9a-f]{12}$/i.test(digits) ? Number.parseInt(digits, 16) : undefined
}

function dayFolder(home: string, time: number): string {
  const day = new Date(time)
  return join(
    codexSessionsDir(home),
    String(day.getFullYear()),
    twoDigits(day.getMonth() + 1),
    twoDigits(day.getDate()),
  )
}

/**
 * The newest file of a session, by its id or the beginning of it. It is asked for after every turn, so the whole store is
 * searched only for a session from before yesterday, whose file is there.
 */
export async function recentCodexRollout(home: string, session: string, now = Date.now()): Promise<string | undefined> {
  const began = uuidv7Time(session)
  if (began === undefined) return undefined
  const isOld = now - began > 2 * DAY_MS
  // After the user went back in a session it goes on in a file of that later day.
  const days = isOld ? [now] : [now, began + DAY_MS, began, began - DAY_MS]
  const part = `-${session}`.toLowerCase()
  for (const folder of new Set(days.map((time) => dayFolder(home, time)))) {
    const names = await readdir(folder).catch(() => [])
    const name = names
      .filter((entry) => entry.toLowerCase().includes(part) && entry.endsWith('.jsonl'))
      .sort()
      .at(-1)
    if (name) return join(folder, name)
  }
  return isOld ? (await rolloutsOf(home, session)).at(-1) : undefined
}

/** Whether the session, of whose id only the beginning may be known, is that of a helper, or a side chat ("/side"). */
export async function isCodexHelper(home: string, session: string): Promise<boolean> {
  const path = await recentCodexRollout(home, session)
  const meta = path && parseMeta(await readRange(path, 0, HEAD_BYTES_MAX))
  return meta ? sourceOf(meta) === 'subagent' || meta.thread_source === 'tui_side_chat' : false
}

export type CodexTurnEvent =
  | { kind: 'started'; turnId: string; at: number }
  | {
      kind: 'ended'
      turnId: string
      at: number
      /** Empty when the turn ended without a word. */
      answer: string
      /** The turn has made a plan, which waits for the user's approval. */
      isPlan?: true
      /** Codex's own words and its name for them. */
      error?: { message: string; type: string }
    }
  /** The human stopped it. */
  | { kind: 'aborted'; turnId: string; at: number }

/** Codex hands on what its model's service answered as it came, often a record. */
function plainReason(message: unknown): string {
  const told = textOrEmpty(message)
  const record = objectOrEmpty(parsedOrNothing(told))
  return textOrEmpty(objectOrEmpty(record.error).message) || textOrEmpty(record.message) || told
}

const headOf = (line: Buffer) => line.toString('latin1', 0, HEAD_LENGTH)

function turnEvent(line: Buffer): CodexTurnEvent | undefined {
  const [, kind] = TURN_EVENT.exec(headOf(line)) ?? []
  if (!kind) return undefined
  const { timestamp, payload } = objectOrEmpty(parsedOrNothing(line.toString()))
  const { turn_id, last_agent_message, error } = objectOrEmpty(payload)
  const event = { turnId: textOrEmpty(turn_id), at: isoMs(timestamp) ?? 0 }
  if (kind !== 'complete') return { kind: kind === 'started' ? kind : 'aborted', ...event }
  const { message, codex_error_info: info } = objectOrEmpty(error)
  const type = textOrEmpty(info) || (Object.keys(objectOrEmpty(info))[0] ?? '')
  return {
    kind: 'ended',
    ...event,
    answer: textOrEmpty(last_agent_message),
    ...(error ? { error: { message: plainReason(message), type } } : {}),
  }
}

/** Reads from a session's file what has happened with its turns since the last look. */
export class CodexTurnLog {
  /** where the first line begins that was not read yet; nothing before the first look */
  private at?: number
  /** A line too long to be an event of a turn goes on there. */
  private inLongLine = false
  /** The turn that is under way has made a plan. */
  private hasPlan = false

  constructor(readonly path: string) {}

  get wasRead(): boolean {
    return this.at !== undefined
  }

  async read(): Promise<CodexTurnEvent[]> {
    const { size } = await stat(this.path)
    // A shorter file was written anew.
    if (this.at === undefined || size < this.at) {
      this.at = Math.max(0, size - TAIL_BYTES)
      this.inLongLine = this.at > 0
    }
    const events: CodexTurnEvent[] = []
    while (this.at < size) {
      const chunk = await readBytes(this.path, this.at, CHUNK_BYTES)
      let start = 0
      for (let end = chunk.indexOf(LF); end >= 0; end = chunk.indexOf(LF, start)) {
        const line = chunk.subarray(start, end)
        const event = this.inLongLine ? undefined : turnEvent(line)
        if (event) events.push(event.kind === 'ended' && this.hasPlan ? { ...event, isPlan: true } : event)
        this.hasPlan = !event && (this.hasPlan || PLAN_MADE.test(headOf(line)))
        this.inLongLine = false
        start = end + 1
      }
      if (start === 0) {
        // The last line is still being written.
        if (chunk.length < CHUNK_BYTES) break
        this.inLongLine = true
        start = chunk.length
      }
      this.at += start
    }
    return events
  }
}
