// What typing in panes, and the starts and ends of their programs, add to the statistics.

import { numberOnly, text } from '#shared/base'
import { MINUTE_MS } from '../days.ts'
import { markActive } from './activity.ts'
import { Tally } from './tally.ts'

/** What the rules remember from one event to the next; it is never saved. */
export interface Running {
  /** The panes whose programs run, by id. */
  panes: Map<string, { kind: string; since: number }>
  /** The Enter presses of the last minute. */
  commands: { t: number; enters: number }[]
}

export type Rule = (tally: Tally, payload: Record<string, unknown>, running: Running) => void

export const countOf = (value: unknown): number => Math.max(0, numberOnly(value) ?? 0)

/** Characters that reached an agent, typed or inserted. */
export function countInput(tally: Tally, chars: number): void {
  tally.bumpDaily('input_chars_daily', chars)
  tally.bumpHist('input_per_day_history', tally.day, chars)
}

function countPace(tally: Tally, enters: number, running: Running): void {
  const { t } = tally
  running.commands = [...running.commands.filter((sent) => Math.abs(t - sent.t) < MINUTE_MS), { t, enters }]
  const lastMinute = running.commands.reduce((sum, sent) => sum + sent.enters, 0)
  tally.setMax('commands_per_minute_max', lastMinute)
}

export const typed: Rule = (tally, payload, running) => {
  const [chars, enters] = [countOf(payload.chars), countOf(payload.enters)]
  if (chars === 0 && enters === 0) return
  markActive(tally)
  tally.inc('typed_chars_total', chars)
  tally.inc('command_count', enters)
  tally.inc('pty_lines_total', enters)
  tally.bumpDaily('typed_chars_daily', chars)
  tally.bumpDaily('pty_lines_daily', enters)
  countInput(tally, chars)
  if (enters > 0) countPace(tally, enters, running)
  if ([2, 3, 4].includes(tally.date.getHours())) tally.inc('typed_chars_night_window', chars)
  if (payload.agent !== 'claude') return
  tally.inc('claude_pty_lines_total', enters)
  tally.bumpDaily('claude_pty_lines_daily', enters)
}

const LAUNCHES_BY_HOURS = {
  night_session_count: [0, 1, 2, 3],
  deep_night_launch_count: [3],
  early_session_count: [4],
  early_morning_session_count: [5, 6, 7],
}

function countKind(tally: Tally, kind: string): void {
  tally.bumpHist('agent_launch_by_type', kind)
  tally.addSet('agent_types_launched', kind)
  tally.set('codex_loyalist', kind === 'codex' ? tally.num('codex_loyalist') + 1 : 0)
  if (kind === 'claude') {
    tally.inc('claude_launch_count')
    tally.bumpDayStreak('claude_active_days_set', 'claude_active_day_streak')
  } else if (kind === 'codex') {
    tally.inc('codex_launch_count')
    tally.bumpDaily('codex_launch_daily')
  } else tally.inc('shell_launch_count')
}

function recomputeConcurrency(tally: Tally, { panes }: Running): void {
  const live = (wanted: string) => [...panes.values()].filter(({ kind }) => kind === wanted).length
  const [claude, codex] = [live('claude'), live('codex')]
  tally.setMax('concurrent_panes_max', panes.size)
  tally.setMax('claude_concurrent_panes_max', claude)
  if (claude === 0 || codex === 0) return
  tally.inc('multi_agent_concurrent_count')
  // Claude and Codex run side by side now, whatever time the event names.
  new Tally(tally.user, Date.now()).bumpDayStreak('multi_agent_days_set', 'multi_agent_day_streak')
  if (panes.size > claude + codex) tally.inc('triple_agent_concurrent')
}

export const agentLaunched: Rule = (tally, { agent, paneId }, running) => {
  const kind = text(agent ?? 'shell')
  const { date } = tally
  markActive(tally)
  tally.inc('agent_launched_total')
  tally.bumpDayStreak('agent_launched_days_set', 'agent_launched_day_streak')
  tally.bumpHist('agent_launch_by_weekday', date.getDay())
  tally.bumpHist('agent_launch_by_hour', date.getHours())
  tally.bumpDaily('agents_launched_daily')
  countKind(tally, kind)
  for (const [key, hours] of Object.entries(LAUNCHES_BY_HOURS)) if (hours.includes(date.getHours())) tally.inc(key)
  if (date.getMonth() === 0 && date.getDate() === 1) tally.inc('new_year_launches')
  running.panes.set(text(paneId ?? `p${running.panes.size}`), { kind, since: tally.t })
  recomputeConcurrency(tally, running)
}

export const agentExited: Rule = (tally, { paneId }, { panes }) => {
  const pane = panes.get(text(paneId))
  if (!pane) return
  const minutes = (tally.t - pane.since) / MINUTE_MS
  tally.setMax('longest_session_minutes', minutes)
  if (pane.kind === 'claude') tally.setMax('claude_pane_lifetime_max_minutes', minutes)
  panes.delete(text(paneId))
}
