import { limitLine } from '#main/programs/harness'
import { readTail, tailOf } from '#main/programs/limits'
import { objectOrEmpty, onlyObjects, parsedOrNothing, textOrEmpty } from '#shared/base'
import { parseLimitReset } from '#shared/programs/harness'
import type { LimitNotice } from '#shared/programs/limits'

/** A record as Claude Code writes it; any field may be missing. */
type Json = Record<string, unknown>

export const NOTICE_LENGTH = 300

type Limit = Pick<LimitNotice, 'kind' | 'model'>

/** By the quota that Claude Code names in its transcript. */
const QUOTAS: ReadonlyMap<unknown, Limit> = new Map<string, Limit>([
  ['five_hour', { kind: 'session' }],
  ['seven_day', { kind: 'weekly' }],
  ['seven_day_opus', { kind: 'model', model: 'Opus' }],
  ['seven_day_sonnet', { kind: 'model', model: 'Sonnet' }],
  ['seven_day_overage_included', { kind: 'model', model: 'Fable' }],
  ['overage', { kind: 'credits' }],
])

const contentOf = ({ message }: Json): unknown => objectOrEmpty(message).content

const OWN_COMMAND = /^\s*<(?:command|local-command)-/

/** Results of tools and Claude Code's own notes are written in the user's name too. */
function isHumanTurn(record: Json): boolean {
  const { type, isMeta, isSidechain, isCompactSummary } = record
  if (type !== 'user' || isMeta === true || isSidechain === true || isCompactSummary === true) return false
  const content = contentOf(record)
  return textOrEmpty(content).trim() !== '' || onlyObjects(content).some((block) => block.type === 'text')
}

function assistantText(record: Json): string {
  const content = contentOf(record)
  if (typeof content === 'string') return content
  const texts = onlyObjects(content).map((block) => (block.type === 'text' ? textOrEmpty(block.text) : ''))
  return texts.join('\n').trim()
}

/** The limit in the record of a failed turn; nothing when the turn failed on something else. */
function limitIn(record: Json, now: number): LimitNotice | 'over' | undefined {
  const quota = objectOrEmpty(record.quotaLimits)
  const text = assistantText(record)
  const writtenAt = Date.parse(textOrEmpty(record.timestamp)) || now
  const told = limitLine('claude', text, '', writtenAt)
  const unpaid = record.error === 'billing_error'
  if (quota.status !== 'rejected' && !told && !unpaid) return undefined

  const { kind, model } = QUOTAS.get(quota.rateLimitType) ??
    (unpaid ? { kind: 'credits' } : told) ?? { kind: 'unknown' }
  const resetsAt = Number(quota.resetsAt) * 1000 || (told?.resetsAt ?? parseLimitReset(text, writtenAt))
  if (resetsAt !== undefined && resetsAt <= now) return 'over'
  return {
    kind,
    ...(model && { model }),
    ...(resetsAt !== undefined && { resetsAt }),
    text: text.slice(0, NOTICE_LENGTH),
    source: 'hook',
    ...(record.uuid ? { key: textOrEmpty(record.uuid) } : {}),
  }
}

async function lastLimit(path: string, now: number): Promise<LimitNotice | 'over' | undefined> {
  for (const record of onlyObjects((await readTail(path)).map(parsedOrNothing)).reverse()) {
    if (isHumanTurn(record)) return undefined
    const failed = record.type === 'assistant' && record.isApiErrorMessage === true && record.isSidechain !== true
    // Only the newest failure tells what stands in the way now.
    if (failed) return limitIn(record, now)
  }
  return undefined
}

/** The usage limit at which the conversation stands, by its transcript; none once the human has written since. */
export async function readClaudeLimit(path: string, now = Date.now()): Promise<LimitNotice | undefined> {
  const limit = await lastLimit(path, now)
  return limit === 'over' ? undefined : limit
}

/** The conversation stands at a limit that was reset since. */
export const claudeLimitIsOver = async (path: string): Promise<boolean> =>
  (await lastLimit(path, Date.now())) === 'over'

/**
 * Nothing has happened in the conversation since its last turn failed: nobody, nor Claude Code itself, went on. Rejects when
 * its file can't be read now.
 */
export async function claudeStandsStill(path: string): Promise<boolean> {
  for (const record of onlyObjects((await tailOf(path)).map(parsedOrNothing)).reverse()) {
    // The program notes its own commands, such as its menu at the limit, as if the human had written them.
    if (isHumanTurn(record) && !OWN_COMMAND.test(assistantText(record))) return false
    if (record.type === 'assistant' && record.isSidechain !== true) return record.isApiErrorMessage === true
  }
  return true
}

export interface ClaudeFailure {
  /** Claude Code's word for what went wrong */
  error: string
  text: string
  transcriptPath: string
}

/** The limit that ended a turn of Claude Code, from its transcript or else from what its hook said. */
export async function claudeLimitOf({ error, text, transcriptPath }: ClaudeFailure): Promise<LimitNotice | undefined> {
  const [line = '', next = ''] = text.trim().split('\n')
  const told = limitLine('claude', line, next, Date.now())
  if (!told && error !== 'rate_limit' && error !== 'billing_error') return undefined
  const read = transcriptPath ? await lastLimit(transcriptPath, Date.now()) : undefined
  // The hook may have waited for an application that stood still: its words would name the same time tomorrow.
  if (read === 'over') return undefined
  return read ?? (told && { ...told, source: 'hook' })
}
