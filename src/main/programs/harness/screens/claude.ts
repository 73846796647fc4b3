import { filled, isRule, latestResponse, type Rows } from './rows.ts'

/** "!" is the mark of the shell mode. */
const INPUT_MARK = /^[❯>!](?:\s|$)/
/** A named session has its name in the upper rule; a long name leaves only the rule's end. */
const NAMED_RULE = /\S ─+$/
const WORKING = /esc to interrupt/i
/** With "Reduce motion" the line has the mark of answers: "● Sprouting… (21s)". */
const SPINNER_MARK = /^[·✢✳✶✻✽*](?: |$)|^[●⏺] [^·(]*… \( ?(?:\d+[hms]\b|running )/
/**
 * The only sign of work while the box holds a draft, or its footer is cut off: "✽ Sprouting…", "✻ Connection dropped ·
 * retrying in 1s", but not "✻ Worked for 3s".
 */
const SPINNING = /^.\s*[^·]*…|· retrying in/
/** Before its service answers, that line has no time behind it yet, and an answer may end alike. */
const STILL_LINE = /^[●⏺][^·(]*…$/
/** "✶ Forming… (running Stop hooks… 1/2 · 5s)": the turn has ended, but for hooks of the user's, which may have words of their own. */
const RUNS_HOOKS = /^[^(]*\([^·]*… \d+\/\d+ ·/
/** Below the working line stand tips and, at the right edge, notices: "◐ medium · /effort". */
const TIP = /^\s*⎿|^\s+ctrl\+|^\s{3}/
const NUMBERED_CHOICE = /^[❯>]\s*\d+\./
const INTERRUPTED = /^\s*(?:[⎿∷]\s*)?Interrupted(?: ·(?: What .*)?)?\s*$/
const DECLINED = /User declined to answer questions|Declined to answer Claude's questions/
const DIALOG =
  /Do you want to (?:proceed|make this edit|create|allow|overwrite)|Would you like to proceed|Esc to cancel|Enter to (?:select|confirm)|Send or clear your message to answer|You can answer in a moment/i
/**
 * What is typed at a question, or was begun before it, stands in a box below it, and has to go before the answer. The empty
 * box stays for another moment.
 */
const BESIDE_QUESTION = /Send or clear your message to answer|You can answer in a moment/i
const START_QUESTION = /trust this folder|enter to (?:confirm|continue)|select login method|paste code here/i
/** With NO_COLOR the hints of an empty box are not dim, and only their words tell them from a draft. */
const HINT = /^(?:Send a message to try again|Press up to edit queued messages|Try ".*["…])$/

/** The input line stands right below a rule; other rows that begin alike are echoes and choices. */
const inputRow = (rows: Rows): number =>
  rows.findLastIndex((row, at) => {
    const above = rows[at - 1] ?? ''
    return INPUT_MARK.test(row) && (isRule(above) || NAMED_RULE.test(above))
  })

export const claudeInputLine = (rows: Rows): boolean => inputRow(rows) >= 0

function claudeWorks(rows: Rows): boolean {
  const input = inputRow(rows)
  if (input < 0) return false
  return SPINNING.test(workingLine(rows)) || rows.slice(input + 1).some((row) => WORKING.test(row))
}

function workingLine(rows: Rows): string {
  const line = lineAboveBox(rows)
  return SPINNER_MARK.test(line) ? line : ''
}

/** In a narrow pane it is wrapped. */
function lineAboveBox(rows: Rows): string {
  const above = rows.slice(0, Math.max(0, inputRow(rows) - 1))
  const start = above.findLastIndex((row) => /^[^\s\p{L}]/u.test(row))
  if (start < 0) return ''
  const tip = above.findIndex((row, at) => at > start && (TIP.test(row) || row.trim() === ''))
  return above
    .slice(start, tip < 0 ? undefined : tip)
    .join(' ')
    .replace(/\s+/g, ' ')
}

/** Nothing but hooks is left of the turn. */
export const claudeRunsHooks = (rows: Rows): boolean => RUNS_HOOKS.test(workingLine(rows))

/** The input box stands below an open question: an Enter sends what it holds, and answers nothing. */
export function claudeBoxBesideQuestion(rows: Rows): boolean {
  const input = inputRow(rows)
  const above = rows.slice(Math.max(0, input - 4), Math.max(0, input - 1))
  return BESIDE_QUESTION.test(above.map((row) => row.trim()).join(' '))
}

/** Claude Code waits for a prompt. */
export const claudePromptReady = (rows: Rows): boolean =>
  claudeInputLine(rows) && !claudeWorks(rows) && !claudeBoxBesideQuestion(rows)

/** It does, and nothing on its screen could mean that a turn is under way. */
export const claudeRests = (rows: Rows): boolean => claudePromptReady(rows) && !STILL_LINE.test(lineAboveBox(rows))

/** What Claude Code does by its screen; nothing when that does not tell, or the program is at rest. */
export function claudeBusy(rows: Rows): 'working' | 'waiting' | undefined {
  if (!claudeInputBox(rows) && (claudeDialogOpen(rows) || claudeStartQuestion(rows))) return 'waiting'
  return claudeWorks(rows) ? 'working' : undefined
}

/** A question with numbered answers stands in place of the input box. */
export const claudeAsksToChoose = (rows: Rows): boolean =>
  claudeBusy(rows) === 'waiting' && rows.some((row) => NUMBERED_CHOICE.test(row.trim()))

/** What stands in the input box; null when the rows show no box. A dim hint is no text. */
export function claudeInputText(rows: Rows, undimmed: Rows): string | null {
  const input = inputRow(rows)
  if (input < 0) return null
  const end = rows.findIndex((row, at) => at > input && isRule(row))
  const [first = '', ...more] = undimmed.slice(input, end < 0 ? input + 6 : end)
  const text = [first.slice(1), ...more].join(' ').replace(/\s+/g, ' ').trim()
  if (rows[input]?.startsWith('!')) return `!${text}`
  return HINT.test(text) ? '' : text
}

/** The human has put a prompt aside, which comes back after the next one. Lists of names and files cover this notice. */
export const claudeHoldsPrompt = (rows: Rows): boolean => /(?:^|\s)draft stashed$/.test(rows[inputRow(rows) - 2] ?? '')

/** Whether the input box holds no draft; null when the rows show no box. */
export function claudeInputEmpty(rows: Rows, undimmed: Rows): boolean | null {
  const text = claudeInputText(rows, undimmed)
  return text === null ? null : text === ''
}

/** The input line with the rule that closes the box; the further lines of a draft are indented. None beside a question. */
export function claudeInputBox(rows: Rows): boolean {
  const input = inputRow(rows)
  if (input < 0 || NUMBERED_CHOICE.test(rows[input] ?? '') || claudeBoxBesideQuestion(rows)) return false
  const below = rows.slice(input + 1)
  return below.slice(0, 3).some(isRule) || isRule(below.find((row) => /^\S/.test(row)) ?? '')
}

/** The words of a dialog may be wrapped, so the rows are read as one line. */
const claudeDialogOpen = (rows: Rows): boolean =>
  DIALOG.test(
    filled(rows)
      .slice(-25)
      .map((row) => row.trim())
      .join(' '),
  )

/** What Claude Code asks before it shows its input box: colours, login, folder trust, API key, consent to full rights. */
export const claudeStartQuestion = (rows: Rows): boolean =>
  !claudeInputLine(rows) && rows.some((row) => START_QUESTION.test(row))

/** Claude Code ended at once because root asked it for full rights. */
export const claudeRefusesRoot = (rows: Rows): boolean =>
  rows.join('').replaceAll(' ', '').includes('cannotbeusedwithroot/sudoprivileges')

/** The mark that a turn leaves when the human stops it. */
export const claudeInterrupted = (rows: Rows): boolean =>
  filled(rows)
    .slice(-20)
    .some((row) => INTERRUPTED.test(row))

/** The human stopped the latest turn, or refused the questions it asked. */
export function claudeTurnStopped(rows: Rows): boolean {
  const latest = latestResponse(rows)
  return latest.slice(-20).some((row) => DECLINED.test(row)) || claudeInterrupted(latest)
}
