// Runs in a thread of its own, so it reads synchronously.

import { closeSync, openSync, readSync } from 'node:fs'
import { basename } from 'node:path'
import { idOrNothing, objectOrEmpty } from '#shared/base'
import type { UsageSource } from '#shared/online/statistics'
import { recordOf } from './records.ts'
import { collectRuns, type Run } from './runs.ts'

/** Lines without it, which are most, are never decoded. */
const TOKENS_HINT = Buffer.from('_tokens')
const LINE_FEED = 10
const EDGE_BYTES = 64
/** Stays in the processor's cache between reading and searching. */
const CHUNK_BYTES = 256 * 1024

/** How far a file is parsed. */
export interface Progress {
  parsedTo: number
  /** The bytes before that place, in Base64: they tell a file that grew from one that was rewritten. */
  edge: string
}

export interface ParseJob {
  path: string
  source: UsageSource
  known?: Progress
}

export interface Parsed extends Progress {
  /** The runs follow those that were known; else they replace them. */
  continued: boolean
  runs: Run[]
}

function edgeAt(file: number, offset: number): string {
  const bytes = Buffer.alloc(Math.min(EDGE_BYTES, offset))
  return bytes.toString('base64', 0, readSync(file, bytes, 0, bytes.length, offset - bytes.length))
}

/** Offers each line with the hint to `take`, which says whether it was JSON. Answers how far the file is done with. */
function scan(file: number, from: number, take: (line: Buffer) => boolean): number {
  let buffer = Buffer.allocUnsafe(CHUNK_BYTES)
  let offset = from
  // The beginning of a line whose end is still to be read.
  let held = 0
  for (;;) {
    if (held === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2)
    const read = readSync(file, buffer, held, buffer.length - held, offset + held)
    if (read === 0) break
    const filled = held + read
    const lines = buffer.subarray(0, buffer.lastIndexOf(LINE_FEED, filled - 1) + 1)
    for (let hint = lines.indexOf(TOKENS_HINT); hint >= 0; ) {
      const end = lines.indexOf(LINE_FEED, hint)
      take(lines.subarray(lines.lastIndexOf(LINE_FEED, hint) + 1, end))
      hint = lines.indexOf(TOKENS_HINT, end)
    }
    held = buffer.copy(buffer, 0, lines.length, filled)
    offset += lines.length
  }
  // The program may still be writing the last line: then it is read again next time.
  const last = buffer.subarray(0, held)
  return last.includes(TOKENS_HINT) && take(last) ? offset + held : offset
}

/** Decoding UTF-8 would take longer than all the rest, and only names need it. */
const fromBytes = (name: string): string => (/[\x80-\xff]/.test(name) ? Buffer.from(name, 'latin1').toString() : name)

export function parseFile({ path, source, known }: ParseJob): Parsed {
  const runs = collectRuns()
  const fileSession = basename(path).replace(/\.jsonl$/i, '')

  function take(bytes: Buffer): boolean {
    let line: Record<string, unknown>
    try {
      line = objectOrEmpty(JSON.parse(bytes.toString('latin1')))
    } catch {
      return false
    }
    const record = recordOf(source, line)
    if (!record) return true
    record.model &&= fromBytes(record.model)
    record.cwd &&= fromBytes(record.cwd)
    // A branch of a conversation of Claude Code begins with copies of its lines, which name the session that they are from.
    const named = idOrNothing(line.requestSessionId) ?? idOrNothing(line.sessionId) ?? idOrNothing(line.session_id)
    runs.add(named ? fromBytes(named) : fileSession, record)
    return true
  }

  const file = openSync(path, 'r')
  try {
    const continued = known !== undefined && edgeAt(file, known.parsedTo) === known.edge
    const parsedTo = scan(file, continued ? known.parsedTo : 0, take)
    return { continued, runs: runs.finish(), parsedTo, edge: edgeAt(file, parsedTo) }
  } finally {
    closeSync(file)
  }
}
