import { claudeInputBox } from './claude.ts'
import { codexAsksAboutGoal, codexScreenStatus } from './codex.ts'
import { isRule, type Rows } from './rows.ts'

const ASKS =
  /Would you like to|Do you want to|Do you trust|Trust this folder\?|Make auto mode your default|△ Permission|^(?:Question|Field) \d+\/\d+|^Allow the .+ to run tool|^Update available ·|^Implement this plan\?/
const TRUST_CHOICE =
  /^[\s│┃]*(?:[›❯>●]\s*)?(?:\d+\.\s*)?(?:Yes, I trust\b|Trust (?:all )?and continue|Trust (?:parent )?folder|t trust ·)/i
/** Says no more than that a question follows. */
const HEADING = /^(?:Question|Field) \d+\/\d+/
const CHOICE = /^(?:[›❯>]\s|\d+\.\s|Allow once|Yes$)/

/** Between such rules Claude Code shows what it wants to run or to change. */
const INNER_RULE = /^╌+$/
const LONGEST_QUESTION = 15

/** Codex asks while it works on: the question stands in the conversation, and below that how many are open. */
const OPEN_BESIDE = /^\? \d+ questions?\b/
const ASKED_BESIDE = /^\? /

function questionBeside(lines: Rows): string {
  const open = lines.findLastIndex((line) => OPEN_BESIDE.test(line))
  const start = lines.findLastIndex((line, at) => at < open && ASKED_BESIDE.test(line))
  const end = lines.findIndex((line, at) => at > start && line.startsWith('•'))
  return start < 0 ? '' : lines.slice(start, end).join(' ').replace(ASKED_BESIDE, '')
}

/** The words of the question that an agent program shows, without its choices; empty when there is none. */
export function shownQuestion(rows: Rows): string {
  // Beside it stands what it leaves uncovered of the conversation.
  if (codexAsksAboutGoal(rows)) return 'Resume paused goal?'
  const lines = rows.map((row) => row.replace(/^[\s│┃]+/, '').trimEnd()).filter(Boolean)
  const asks = lines.findLastIndex((line) => ASKS.test(line))
  const end = lines.findIndex((line, at) => at > asks && CHOICE.test(line))
  if (asks < 0 || end < 0) return questionBeside(lines)
  const start = INNER_RULE.test(lines[asks - 1] ?? '')
    ? lines.findLastIndex((line, at) => at < asks && isRule(line))
    : -1
  return lines
    .slice(start < 0 ? asks : start, end)
    .filter((line) => !isRule(line) && !INNER_RULE.test(line) && !HEADING.test(line))
    .slice(-LONGEST_QUESTION)
    .join(' ')
}

/** Whether a program asks if the user trusts the folder, or the programs that it brings. */
export function asksForTrust(rows: Rows): boolean {
  if (claudeInputBox(rows) || ['idle', 'working'].includes(codexScreenStatus(rows) ?? '')) return false
  return rows.some((row) => TRUST_CHOICE.test(row)) || /\btrust\b/i.test(shownQuestion(rows))
}
