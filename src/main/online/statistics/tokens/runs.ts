import type { TokenCounts } from '#shared/online/statistics'
import type { UsageRecord } from './records.ts'

/** Time, input, output, cache writes, cache reads. */
const NUMBERS_PER_RECORD = 5
/** The main process adds up one run without a pause. */
const MAX_RUN = 500

/** The sum of the requests between two times. */
export interface Span extends TokenCounts {
  /** 0 when the time of a request is unknown. */
  from: number
  to: number
  requests: number
}

/** Records that follow each other with one session and model, in a form that crosses from a thread at no cost. */
export interface Run {
  sessionId: string
  model?: string
  /** where the program worked at the first request */
  cwd?: string
  whole: Span
  numbers: Float64Array
  /** The records' dedupe keys as a JSON list: it is read only for a session that was not read in one piece. */
  keys: string
}

export function recordAt({ numbers }: Run, index: number, unknownTime: number): Span {
  const at = index * NUMBERS_PER_RECORD
  const time = numbers[at]! > 0 ? numbers[at]! : unknownTime
  return {
    from: time,
    to: time,
    requests: 1,
    input: numbers[at + 1]!,
    output: numbers[at + 2]!,
    cacheCreate: numbers[at + 3]!,
    cacheRead: numbers[at + 4]!,
  }
}

/**
 * Puts what a further line tells of a request in place of what was known, and answers the difference. Claude Code writes a
 * line for each part of an answer as soon as that has come, and only the last one has the request's real numbers.
 */
export function correct(known: TokenCounts, line: TokenCounts): TokenCounts {
  const difference = { input: 0, output: 0, cacheCreate: 0, cacheRead: 0 }
  for (const kind of ['input', 'output', 'cacheCreate', 'cacheRead'] as const) {
    difference[kind] = line[kind] - known[kind]
    known[kind] = line[kind]
  }
  return difference
}

function pack(sessionId: string, records: readonly UsageRecord[]): Run {
  const times = records.map(({ ts }) => ts)
  const sum = (kind: keyof TokenCounts) => records.reduce((total, record) => total + record[kind], 0)
  const numbers = new Float64Array(records.length * NUMBERS_PER_RECORD)
  for (const [index, { ts, input, output, cacheCreate, cacheRead }] of records.entries()) {
    numbers.set([ts, input, output, cacheCreate, cacheRead], index * NUMBERS_PER_RECORD)
  }
  return {
    sessionId,
    model: records[0]?.model,
    cwd: records[0]?.cwd,
    whole: {
      from: Math.min(...times),
      to: Math.max(...times),
      requests: records.length,
      input: sum('input'),
      output: sum('output'),
      cacheCreate: sum('cacheCreate'),
      cacheRead: sum('cacheRead'),
    },
    numbers,
    keys: JSON.stringify(records.map(({ dedupeKey = '' }) => dedupeKey)),
  }
}

/** Gathers records into runs, each request once. */
export function collectRuns() {
  const runs: { sessionId: string; records: UsageRecord[] }[] = []
  const requests = new Map<string, UsageRecord>()
  return {
    add(sessionId: string, record: UsageRecord): void {
      const key = record.dedupeKey && `${sessionId}\n${record.dedupeKey}`
      const known = key && requests.get(key)
      if (known) return void correct(known, record)
      if (key) requests.set(key, record)
      const last = runs.at(-1)
      const fits = last?.sessionId === sessionId && last.records[0]?.model === record.model
      if (fits && last.records.length < MAX_RUN) last.records.push(record)
      else runs.push({ sessionId, records: [record] })
    },
    finish: (): Run[] => runs.map(({ sessionId, records }) => pack(sessionId, records)),
  }
}
