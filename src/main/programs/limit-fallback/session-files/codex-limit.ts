import { limitLine } from '#main/programs/harness'
import { isSameReset, readTail, tailOf } from '#main/programs/limits'
import { objectOnly, objectOrEmpty, onlyObjects, parsedOrNothing, text } from '#shared/base'
import { parseLimitReset, programFailure } from '#shared/programs/harness'
import type { LimitKind, LimitNotice } from '#shared/programs/limits'
import { NOTICE_LENGTH } from './claude-limit.ts'

type Json = Record<string, unknown>

const DAY_MIN = 1440
const SOON_MS = 60_000
const LIMIT_ERROR = /usage_limit|quota_exceeded|rate_limit_reached/i

interface Failure {
  turnId: string
  message: string
  at: number
}

function failureOf({ timestamp, payload }: Json, now: number): Failure | undefined {
  const { turn_id, error } = objectOrEmpty(payload)
  const { codex_error_info: info, message } = objectOrEmpty(error)
  if (!LIMIT_ERROR.test(typeof info === 'string' ? info : JSON.stringify(info ?? ''))) return undefined
  return { turnId: text(turn_id), message: text(message), at: Date.parse(text(timestamp)) || now }
}

interface Window {
  minutes: number
  used: number
  resetsAt: number
}

function windowsOf(limits: Json): Window[] {
  return [limits.primary, limits.secondary].flatMap((slot) => {
    const { used_percent, window_minutes, resets_at } = objectOrEmpty(slot)
    if (typeof resets_at !== 'number') return []
    return [{ minutes: Number(window_minutes) || 0, used: Number(used_percent) || 0, resetsAt: resets_at * 1000 }]
  })
}

function windowKind({ minutes }: Window): LimitKind {
  if (minutes === 0) return 'unknown'
  if (minutes <= DAY_MIN) return 'session'
  // The free plan has a month.
  return minutes <= 7 * DAY_MIN ? 'weekly' : 'unknown'
}

/** The window that ran out: the one that resets when the message says, else the used-up one that resets last. */
function exhausted(windows: readonly Window[], told?: number): Window | undefined {
  const named = told && windows.find(({ resetsAt }) => isSameReset(resetsAt, told))
  const [latest] = windows.filter(({ used }) => used >= 100).sort((a, b) => b.resetsAt - a.resetsAt)
  return named || latest
}

/** The limit that ended the session's last turn, and what was last told of the account's limits. */
function lastFailure(lines: readonly string[], now: number) {
  let failure: Failure | undefined
  const limits = new Map<string, Json>()
  for (const record of onlyObjects(lines.map(parsedOrNothing))) {
    if (record.type !== 'event_msg') continue
    const payload = objectOrEmpty(record.payload)
    const { type } = payload
    if (type === 'task_complete') failure = failureOf(record, now)
    else if (type === 'task_started' || type === 'user_message') failure = undefined
    else if (type === 'token_count') {
      const reported = objectOnly(payload.rate_limits)
      if (reported) limits.set(text(reported.limit_id), reported)
    }
  }
  return { failure, limits: [...limits.values()] }
}

/** Nothing has happened in the session since a limit ended its last turn. Rejects when its file can't be read now. */
export const codexStandsStill = async (path: string): Promise<boolean> =>
  lastFailure(await tailOf(path), Date.now()).failure !== undefined

/** The session stands at a limit that was reset since. */
export async function codexLimitIsOver(path: string, now = Date.now()): Promise<boolean> {
  const lines = await readTail(path)
  return lastFailure(lines, now).failure !== undefined && limitIn(lines, now) === undefined
}

/** The usage limit at which a session of Codex stands, by its file. */
export const readCodexLimit = async (path: string, now = Date.now()): Promise<LimitNotice | undefined> =>
  limitIn(await readTail(path), now)

function limitIn(lines: readonly string[], now: number): LimitNotice | undefined {
  const { failure, limits } = lastFailure(lines, now)
  if (!failure) return undefined
  const { message, turnId, at } = failure
  // A time of day in the message is meant from the moment of the failure on.
  const line = limitLine('codex', message, '', at)
  const { resetsAt: end = Number.POSITIVE_INFINITY } = programFailure(message, at) ?? {}
  // By a clock that is a little fast it was just before: the limit ends in a moment, and not at this time tomorrow.
  const told = end <= at ? at + SOON_MS : (line?.resetsAt ?? parseLimitReset(message, at))
  const window = line?.kind === 'model' ? undefined : exhausted(limits.flatMap(windowsOf), told)
  const resetsAt = window && window.resetsAt > now ? window.resetsAt : told
  if (resetsAt !== undefined && resetsAt <= now) return undefined
  return {
    kind: window ? windowKind(window) : (line?.kind ?? 'unknown'),
    ...(line?.model && { model: line.model }),
    ...(resetsAt !== undefined && { resetsAt }),
    text: message.slice(0, NOTICE_LENGTH),
    source: 'rollout',
    ...(turnId && { key: turnId }),
  }
}
