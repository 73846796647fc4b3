import { claudeInputBox } from './claude.ts'
import { codexScreenStatus } from './codex.ts'
import type { Rows } from './rows.ts'

const ASKS =
  /Would you like to|Do you want to|Do you trust|Trust this folder\?|Make auto mode your default|Permission required|^Allow the .+ to run tool/
const TRUST_CHOICE =
  /^[\s│┃]*(?:[›❯>●]\s*)?(?:\d+\.\s*)?(?:Yes, I trust\b|Trust (?:all )?and continue|Trust (?:parent )?folder|t trust ·)/i
const CHOICE = /^(?:[›❯>]\s|\d+\.\s|Allow once|Yes$)/

/** The words of the question that an agent program shows, without its choices; empty when there is none. */
export function shownQuestion(rows: Rows): string {
  const lines = rows.map((row) => row.replace(/^[\s│┃]+/, '')).filter(Boolean)
  const start = lines.findLastIndex((line) => ASKS.test(line))
  const end = lines.findIndex((line, at) => at > start && CHOICE.test(line))
  return start < 0 || end < 0 ? '' : lines.slice(start, end).join(' ')
}

/** Whether a program asks if the user trusts the folder, or the programs that it brings. */
export function asksForTrust(rows: Rows): boolean {
  if (claudeInputBox(rows) || ['idle', 'working'].includes(codexScreenStatus(rows) ?? '')) return false
  return rows.some((row) => TRUST_CHOICE.test(row)) || /\btrust\b/i.test(shownQuestion(rows))
}
