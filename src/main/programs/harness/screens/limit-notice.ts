import { foldSpaces } from '#shared/base'
import { parseLimitReset } from '#shared/programs/harness'
import type { LimitNotice } from '#shared/programs/limits'
import { claudeAsksToChoose } from './claude.ts'
import { codexAsksAboutGoal, codexAsksAboutPlan, codexShowsList } from './codex.ts'
import { filled, isPromptRow, latestResponse, type Rows, screenLines } from './rows.ts'

type Limit = Pick<LimitNotice, 'kind' | 'model'>
/** With the words in which it stands on the screen. */
type ShownNotice = LimitNotice & { text: string }

/** One line as the markers see it. */
interface Line {
  /** without its decoration */
  text: string
  /** the text and the line below it, where long notices go on */
  joined: string
  /** the line stands where Claude Code puts the results of a turn, not in an answer that only speaks of limits */
  gutter: boolean
}

const TEXT_LENGTH = 300
/** A time of day that has passed is parsed as tomorrow's: a reset this far ahead has in fact happened. */
const STALE_SCREEN_RESET_MS = 6 * 60 * 60 * 1000
/** Likewise a date that has passed is parsed as next year's. */
const STALE_DATED_RESET_MS = 60 * 24 * 60 * 60 * 1000

const DECOR = /^[\s│┃╭╰╮╯─┆⎿●•∷■✕×!⚠]+/
const GUTTER = /^[\s│]*⎿/
const WORKING = /esc to interrupt/i
const AUTO_RESUMED = /^[\s●•∷]*usage limit reset · continuing automatically/i
const OWN_WAIT = /\bcontinuing\s+(?:automatically|shortly)\b.*\besc\s+to\s+cancel\b/i
/** It stands below the input line, where narrow panes break its words. */
const OWN_WAIT_ROWS = 6
const WAIT_CHOICE = /stop and wait for limit/i
/** In the narrowest panes its words take so many rows. */
const AUTO_RESUMED_ROWS = 4
const DATED_RESET = /\b(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]* \d/i

const CLAUDE_TAIL = /· resets |\/upgrade|\/usage-credits|\/extra-usage|\/model\b|\/rate-limit-options|usage credits/i
const CODEX_TAIL = /try again at|purchase more credits|increase your limits|upgrade to|switch to another model/i

const CLAUDE_HIT = /^you['’]?ve (?:hit|reached) your ((?:[\w'’.-]+\s+){0,4}?)(limit|budget)(?=$|[\s.,·—–:;-])/i
const CLAUDE_AUTO_WAIT = /^usage limit reached · (?:continuing|set to continue) automatically\b/i
const CLAUDE_CREDITS = /^you['’]?re out of (?:extra )?usage(?: credits)?(?=$|[\s.,·—–-])/i
const CLAUDE_REACHED = /^you have reached your (?:claude |usage )?limit(?=$|[\s.,·—–-])/i
const CLAUDE_ORG = /^your organization has disabled claude subscription access for claude code(?=$|[\s.,·—–-])/i
/** The plan has ended, or a payment is past due. */
const CLAUDE_ENDED = /^claude code can['’]t use your claude subscription\b/i
const CODEX_HIT = /^you['’]?ve (?:hit|reached) your usage limit(?: for (.+?))?(?=\.(?:\s|$)|,|$)/i
const CODEX_REACHED = /^(?:error: )?usage limit (?:has been )?(?:reached|exceeded)(?=$|[\s.,·—–-])/i
const CODEX_OLD = /^you have reached your (?:codex )?usage limit(?=$|[\s.,·—–-])/i

const CODEX_CREDITS = /^(?:your workspace is out of credits|quota exceeded)\b/i
const CODEX_SPENT = /^you hit your spend cap\b/i
const CODEX_NO_PLAN = /^to use codex with your chatgpt plan, upgrade\b/i

const unknownWhen = (found: boolean): Limit | undefined => (found ? { kind: 'unknown' } : undefined)

/** Which limit Claude Code means by the words that it puts before "limit". */
function claudeKind(words: string): Limit {
  const name = foldSpaces(words)
  const lower = name.toLowerCase()
  if (lower === 'session' || lower === 'weekly') return { kind: lower }
  if (lower === '5-hour') return { kind: 'session' }
  if (/usage credit|spend/.test(lower)) return { kind: 'credits' }
  if (/team|shared|^org/.test(lower)) return { kind: 'org' }
  return lower === '' || lower === 'usage' ? { kind: 'unknown' } : { kind: 'model', model: name }
}

function claudeHit({ text, joined, gutter }: Line): Limit | undefined {
  const [, words = '', what = ''] = CLAUDE_HIT.exec(text) ?? []
  // the faster mode has a limit of its own, at which the turn goes on at the usual speed
  if (!what || /\bfast\b/i.test(words) || !(gutter || CLAUDE_TAIL.test(joined))) return undefined
  return what.toLowerCase() === 'budget' ? { kind: 'org' } : claudeKind(words)
}

function claudeCredits({ text, joined, gutter }: Line): Limit | undefined {
  const meant = gutter || CLAUDE_TAIL.test(joined) || /switch to another model/i.test(joined)
  return meant && CLAUDE_CREDITS.test(text) ? { kind: 'credits' } : undefined
}

function codexHit({ text, joined }: Line): Limit | undefined {
  const hit = CODEX_HIT.exec(text)
  if (!hit || !CODEX_TAIL.test(joined)) return undefined
  const model = hit[1]?.trim()
  return model ? { kind: 'model', model } : { kind: 'unknown' }
}

type Marker = (line: Line) => Limit | undefined

/** In this order; the first that fits tells the limit. */
const CLAUDE_MARKERS: readonly Marker[] = [
  claudeHit,
  ({ text }) => unknownWhen(CLAUDE_AUTO_WAIT.test(text)),
  claudeCredits,
  ({ text }) => unknownWhen(CLAUDE_REACHED.test(text)),
  ({ joined }) => (CLAUDE_ORG.test(joined) ? { kind: 'org' } : undefined),
  ({ joined }) => unknownWhen(CLAUDE_ENDED.test(joined)),
]
const CODEX_MARKERS: readonly Marker[] = [
  codexHit,
  ({ text }) => unknownWhen(CODEX_REACHED.test(text) || CODEX_OLD.test(text)),
  ({ joined }) => (CODEX_CREDITS.test(joined) ? { kind: 'credits' } : undefined),
  ({ joined }) => (CODEX_SPENT.test(joined) ? { kind: 'org' } : undefined),
  ({ joined }) => unknownWhen(CODEX_NO_PLAN.test(joined)),
]

/** The notice in one line, read together with the line below it. */
export function limitLine(provider: string, line: string, next: string, now: number): ShownNotice | undefined {
  const text = line.replace(DECOR, '').trim()
  const joined = `${text} ${next.trim()}`
  for (const marker of provider === 'claude' ? CLAUDE_MARKERS : CODEX_MARKERS) {
    const limit = marker({ text, joined, gutter: GUTTER.test(line) })
    if (!limit) continue
    const resetsAt = parseLimitReset(joined, now)
    return { ...limit, source: 'screen', text: text.slice(0, TEXT_LENGTH), ...(resetsAt !== undefined && { resetsAt }) }
  }
  return undefined
}

const resumedAt = (rows: Rows, at: number): boolean =>
  AUTO_RESUMED.test(
    rows
      .slice(at, at + AUTO_RESUMED_ROWS)
      .map((row) => row.trim())
      .join(' '),
  )

function latestNotice(provider: string, rows: Rows, now: number): ShownNotice | undefined {
  let found: ShownNotice | undefined
  for (const [at, row] of rows.entries()) {
    if (provider === 'claude' && resumedAt(rows, at)) found = undefined
    const next = rows[at + 1] ?? ''
    const hit = limitLine(provider, row, isPromptRow(next) ? '' : next, now)
    if (!hit) continue
    const better = !found || found.kind === 'unknown' || (found.resetsAt === undefined && hit.resetsAt !== undefined)
    if (better) found = found?.resetsAt === undefined ? hit : { resetsAt: found.resetsAt, ...hit }
  }
  return found
}

/** The notice in the latest answer on a pane's screen; none once the program works again or the limit was reset. */
export function limitNoticeOf(provider: string, screen: string, now: number): LimitNotice | undefined {
  const rows = latestResponse(screenLines(screen))
  if (rows.slice(-10).some((row) => WORKING.test(row))) return undefined
  const notice = latestNotice(provider, rows, now)
  if (!notice) return undefined
  const { kind, text, resetsAt } = notice
  if (resetsAt === undefined) return notice
  const undated = kind === 'session' || (kind === 'unknown' && !DATED_RESET.test(text))
  const isAhead = resetsAt > now && resetsAt - now <= (undated ? STALE_SCREEN_RESET_MS : STALE_DATED_RESET_MS)
  return isAhead ? notice : undefined
}

/**
 * The program that stands at its limit asks what to do about it, or about the goal that rests since. Once the limit has been
 * reset, nobody need answer.
 */
export const asksAboutLimit = (rows: Rows): boolean =>
  codexAsksAboutGoal(rows) ||
  (codexShowsList(rows) && !codexAsksAboutPlan(rows)) ||
  (claudeAsksToChoose(rows) && rows.some((row) => WAIT_CHOICE.test(row)))

/** Claude Code is about to go on by itself after the reset, unless Escape calls that off. */
export const awaitsReset = (rows: Rows): boolean => OWN_WAIT.test(filled(rows).slice(-OWN_WAIT_ROWS).join(' '))

/** Claude Code waited for the reset by itself and went on. */
export const limitAutoResumed = (screen: string): boolean =>
  latestResponse(screenLines(screen)).some((_row, at, rows) => resumedAt(rows, at))
