import { blockingDialog } from '../screens/blocking-dialog.ts'
import {
  claudeAsksToChoose,
  claudeBusy,
  claudeInputBox,
  claudeInputEmpty,
  claudeInputLine,
  claudeInputText,
  claudePromptReady,
} from '../screens/claude.ts'
import { codexInputEmpty, codexScreenStatus } from '../screens/codex.ts'
import { opencodeInputEmpty, opencodeScreenStatus } from '../screens/opencode.ts'
import { filled, type Rows } from '../screens/rows.ts'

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

const INPUT_READERS: Readonly<Record<string, (rows: Rows, undimmed: Rows) => boolean | null>> = {
  claude: claudeInputEmpty,
  codex: codexInputEmpty,
  opencode: opencodeInputEmpty,
}

/** What the program's input box holds; null when it can't be told. */
export function inputStateFor(harness: string | undefined, rows: Rows, undimmed: Rows): InputState | null {
  const empty = INPUT_READERS[harness ?? '']?.(rows, undimmed)
  if (empty === undefined) return null
  if (empty === null) return 'blocked'
  return empty ? 'free' : 'draft'
}

const INPUT_TEXTS: Readonly<Record<string, (rows: Rows, undimmed: Rows) => string | null>> = { claude: claudeInputText }

/** Whether the program is ready and its input box holds exactly this text; only where the screen tells both. */
export const restsWith = (harness: string | undefined, rows: Rows, undimmed: Rows, text: string): boolean =>
  promptReadyFor(harness, rows) === true && INPUT_TEXTS[harness ?? '']?.(rows, undimmed) === text

const INPUT_ROWS = 8
const INPUT_ROW: Readonly<Record<string, RegExp>> = { claude: /^[❯>]\s(.+)/, opencode: /^\s*┃\s+(.+)/ }

/** Whether the input line of the program, or of a shell, holds what the human typed, as far as it fits into one row. */
export function showsTyped(harness: string | undefined, rows: Rows, text: string): boolean {
  const [typed = ''] = text.trim().split('\n')
  const lines = filled(rows).slice(-INPUT_ROWS)
  // The last row of a shell is its prompt with the command that was begun.
  if (!harness) return typed !== '' && lines.at(-1)?.trimEnd().endsWith(typed) === true
  const mark = INPUT_ROW[harness]
  if (!mark) return false
  const shown = lines.flatMap((row) => mark.exec(row)?.[1]?.trim() || [])
  return shown.some((line) => typed !== '' && (line.startsWith(typed) || typed.startsWith(line)))
}

const QUESTION_READERS: Readonly<Record<string, Reader>> = {
  claude: (rows) => claudeBusy(rows) === 'waiting',
  codex: (rows) => codexScreenStatus(rows) === 'waiting',
  opencode: (rows) => opencodeScreenStatus(rows) === 'waiting',
}

/** Whether the screen shows a question of the program, which an Enter would answer. */
export const asksHuman = (harness: string | undefined, rows: Rows): boolean =>
  QUESTION_READERS[harness ?? '']?.(rows) ?? false

const STATUS_READERS: Readonly<Record<string, (rows: Rows) => unknown>> = {
  codex: codexScreenStatus,
  opencode: opencodeScreenStatus,
}

/** The agent program that a human started in a shell or by a command of his own, as far as its screen tells. */
export function shownHarness(rows: Rows): string | undefined {
  // Its input line has the same hint below it as that of Codex.
  if (claudeInputBox(rows)) return 'claude'
  const shown = Object.keys(STATUS_READERS).find((harness) => STATUS_READERS[harness]?.(rows) !== undefined)
  return shown ?? (claudeAsksToChoose(rows) ? 'claude' : undefined)
}

/** The program whose screen this is: a command of the user's own may have started any. */
export const harnessOnScreen = (harness: string | undefined, rows: Rows): string | undefined =>
  harness && harness in PROMPT_READERS ? harness : (shownHarness(rows) ?? harness)

/** Whether the rows lack the input line of a program that draws one at all times. */
export function offScreen(harness: string | undefined, rows: Rows): boolean {
  const read = STATUS_READERS[harness ?? '']
  return read !== undefined && read(rows) === undefined
}

/** The same question after a restart, when any input line will do. */
export const promptReady = (agent: string, rows: Rows): boolean =>
  agent === 'codex' ? codexIdle(rows) : agent === 'opencode' ? opencodeIdle(rows) : claudeInputLine(rows)

/** The program takes a prompt now: its input line shows, and no question stands there. */
export const continuationReady = (agent: string, rows: Rows): boolean =>
  !blockingDialog(rows.join('\n')) && promptReady(agent, rows)
