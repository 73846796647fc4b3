import { isRule, type Rows } from './rows.ts'

const PROMPT = /^[❯>](?:\s|$)/
const WORKING = /esc to interrupt/i
const NUMBERED_CHOICE = /^[❯>]\s*\d+\./
const INTERRUPTED = /^\s*(?:⎿\s*)?Interrupted(?: · What should Claude do instead\?)?\s*$/
const DECLINED = 'User declined to answer questions'
const DIALOG =
  /Do you want to (?:proceed|make this edit|create|allow)|Esc to cancel|Would you like to proceed|Enter to select/

/** The input line stands right below a rule; other rows that begin alike are echoes and choices. */
const isInputRow = (rows: Rows, at: number): boolean =>
  at > 0 && PROMPT.test(rows[at] ?? '') && isRule(rows[at - 1] ?? '')

const inputRow = (rows: Rows): number => rows.findIndex((_row, at) => isInputRow(rows, at))

/** Claude Code waits for a prompt. */
export function claudePromptReady(rows: Rows): boolean {
  const input = inputRow(rows)
  return input >= 0 && !rows.slice(input + 1, input + 5).some((row) => WORKING.test(row))
}

/** What Claude Code does by its screen; nothing when that does not tell, or the program is at rest. */
export function claudeBusy(rows: Rows): 'working' | 'waiting' | undefined {
  if (claudeDialogOpen(rows) && !claudeInputBox(rows)) return 'waiting'
  return inputRow(rows) >= 0 && !claudePromptReady(rows) ? 'working' : undefined
}

/** Whether the input box holds no draft; null when the rows show no box. */
export function claudeInputEmpty(rows: Rows): boolean | null {
  const input = inputRow(rows)
  if (input < 0) return null
  if (rows[input]?.slice(1).trim()) return false
  const below = rows.slice(input + 1, input + 6)
  const end = below.findIndex(isRule)
  return !below.slice(0, end < 0 ? below.length : end).some((row) => row.trim())
}

export const claudeInputBox = (rows: Rows): boolean =>
  rows.some((row, at) => isInputRow(rows, at) && !NUMBERED_CHOICE.test(row) && rows.slice(at + 1, at + 4).some(isRule))

/** A question of Claude Code still stands on the screen. */
export const claudeDialogOpen = (rows: Rows): boolean => rows.slice(-25).some((row) => DIALOG.test(row))

/** The mark that a turn leaves when the human stops it. */
export function claudeInterrupted(rows: Rows): boolean {
  const end = rows.findLastIndex((row) => row.trim() !== '') + 1
  return rows.slice(Math.max(0, end - 20), end).some((row) => INTERRUPTED.test(row))
}

/** The human stopped the turn, or refused the questions it asked. */
export const claudeTurnStopped = (rows: Rows): boolean =>
  rows.slice(-20).some((row) => row.includes(DECLINED)) || claudeInterrupted(rows)
