import { claudeDialogOpen, claudeInputBox, claudeInputEmpty, claudePromptReady } from '../screens/claude.ts'
import { codexScreenStatus } from '../screens/codex.ts'
import { opencodeScreenStatus } from '../screens/opencode.ts'
import { isRule, type Rows } from '../screens/rows.ts'

export type InputState = 'free' | 'draft' | 'blocked'

type Reader = (rows: Rows) => boolean

const codexIdle: Reader = (rows) => codexScreenStatus(rows) === 'idle'
const opencodeIdle: Reader = (rows) => opencodeScreenStatus(rows) === 'idle'

const PROMPT_READERS: Readonly<Record<string, Reader>> = {
  claude: claudePromptReady,
  codex: codexIdle,
  opencode: opencodeIdle,
}

/** Whether the screen shows the program ready for input; null when it can't be told from the program's screen. */
export const promptReadyFor = (harness: string | undefined, rows: Rows): boolean | null =>
  PROMPT_READERS[harness ?? '']?.(rows) ?? null

/** What the program's input box holds; null when it can't be told. */
export function inputStateFor(harness: string | undefined, rows: Rows): InputState | null {
  if (harness !== 'claude') return null
  const empty = claudeInputEmpty(rows)
  if (empty === null) return 'blocked'
  return empty ? 'free' : 'draft'
}

const QUESTION_READERS: Readonly<Record<string, Reader>> = {
  claude: (rows) => claudeDialogOpen(rows) && !claudeInputBox(rows),
  codex: (rows) => codexScreenStatus(rows) === 'waiting',
  opencode: (rows) => opencodeScreenStatus(rows) === 'waiting',
}

/** Whether the screen shows a question of the program, which an Enter would answer. */
export const asksHuman = (harness: string | undefined, rows: Rows): boolean =>
  QUESTION_READERS[harness ?? '']?.(rows) ?? false

const PROMPT_MARK = /^[❯>](?:\s|$)/
const markUnderRule: Reader = (rows) =>
  rows.some((row, index) => index > 0 && PROMPT_MARK.test(row) && isRule(rows[index - 1] ?? ''))

/** The same question after a restart, when any input line will do. */
export const promptReady = (agent: string, rows: Rows): boolean =>
  agent === 'codex' ? codexIdle(rows) : agent === 'opencode' ? opencodeIdle(rows) : markUnderRule(rows)
