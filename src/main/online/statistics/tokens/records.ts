// How Claude Code and Codex write of tokens in their session files.

import { idOrNothing, objectOnly, objectOrEmpty, textOnly } from '#shared/base'
import type { TokenCounts, UsageSource } from '#shared/online/statistics'

type Fields = Record<string, unknown>

export interface UsageRecord extends TokenCounts {
  /** Lines of one session with the same key tell of one request. */
  dedupeKey?: string
  /** 0 when unknown. */
  ts: number
  model?: string
  cwd?: string
}

/** Smaller times count seconds. */
const FIRST_MS = 1e12
const MAX_DEPTH = 6
const COUNT_KEYS = ['input_tokens', 'output_tokens', 'cached_input_tokens', 'cache_read_input_tokens']
/** The last request's usage comes before that of the whole session. */
const USAGE_KEYS = ['last_token_usage', 'total_token_usage', 'usage', 'info']

function count(value: unknown): number {
  const number = typeof value === 'string' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) && number > 0 ? Math.floor(number) : 0
}

function parseTs(value: unknown): number {
  const inMs = (time: number) => (Number.isFinite(time) && time > 0 ? time * (time < FIRST_MS ? 1000 : 1) : 0)
  if (typeof value === 'number') return Math.floor(inMs(value))
  return typeof value === 'string' ? Date.parse(value) || inMs(Number(value)) : 0
}

function parseClaudeRecord(line: Fields): UsageRecord | undefined {
  const message = objectOrEmpty(line.message)
  const usage = objectOnly(message.usage)
  return (
    usage && {
      dedupeKey: idOrNothing(line.requestId) ?? idOrNothing(message.id),
      ts: parseTs(line.timestamp),
      model: textOnly(message.model),
      cwd: textOnly(line.cwd),
      input: count(usage.input_tokens),
      output: count(usage.output_tokens),
      cacheCreate: count(usage.cache_creation_input_tokens),
      cacheRead: count(usage.cache_read_input_tokens),
    }
  )
}

function findUsageObject(value: unknown, depth = 0): Fields | undefined {
  const fields = objectOnly(value)
  if (!fields || depth > MAX_DEPTH) return undefined
  if (COUNT_KEYS.some((key) => key in fields)) return fields
  for (const key of USAGE_KEYS) {
    const found = findUsageObject(fields[key], depth + 1)
    if (found) return found
  }
  return undefined
}

function parseCodexRecord(line: Fields): UsageRecord | undefined {
  // The same request has a `token_count` event too.
  if (line.type === 'token_usage_record') return undefined
  const payload = objectOrEmpty(line.payload ?? line.info ?? line)
  const usage = findUsageObject(payload)
  if (!usage) return undefined
  // Codex counts these within its input.
  const cached = count(usage.cached_input_tokens)
  const sessionSum = objectOnly(objectOrEmpty(payload.info).total_token_usage)
  return {
    // With news of its limits Codex tells the last request again; the session's sum has not grown then.
    dedupeKey: sessionSum && COUNT_KEYS.map((key) => count(sessionSum[key])).join(),
    ts: parseTs(line.timestamp ?? line.ts ?? payload.timestamp),
    model: textOnly(line.model) ?? textOnly(payload.model),
    input: Math.max(0, count(usage.input_tokens) - cached),
    output: count(usage.output_tokens),
    cacheCreate: count(usage.cache_creation_input_tokens),
    cacheRead: cached || count(usage.cache_read_input_tokens),
  }
}

const PARSERS = { claude: parseClaudeRecord, codex: parseCodexRecord }

/** Nothing for a line that tells of no token. */
export function recordOf(source: UsageSource, line: Fields): UsageRecord | undefined {
  const record = PARSERS[source](line)
  return record && record.input + record.output + record.cacheCreate + record.cacheRead > 0 ? record : undefined
}
