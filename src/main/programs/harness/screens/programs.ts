import type { AgentStatus, HarnessId } from '#shared/programs/harness'
import { claudeBusy, claudeInputEmpty, claudeInputLine, claudeInputText, claudePromptReady } from './claude.ts'
import { codexInputEmpty, codexKeptEnter, codexScreenStatus } from './codex.ts'
import { opencodeInputEmpty, opencodeScreenStatus } from './opencode.ts'
import type { Rows } from './rows.ts'

/** How the screen of one agent program is read. */
export interface ProgramScreen {
  /** Nothing when the screen doesn't tell what the program does. */
  status(rows: Rows): AgentStatus | undefined
  /** The name of an event that comes from there. */
  event: string
  /** Each screen of the program tells the status, so one that doesn't is another program's. */
  alwaysTells: boolean
  ready(rows: Rows): boolean
  /** As `ready`, after a restart, when any input line will do. */
  restarted(rows: Rows): boolean
  /** Null while something else stands in place of the input box. */
  inputEmpty(rows: Rows, undimmed: Rows): boolean | null
  /** The whole text of the input box. */
  inputText?(rows: Rows, undimmed: Rows): string | null
  /** The input box ends with an empty line, which the program makes of an Enter that follows quick keys. */
  keptEnter?(rows: Rows): boolean
  /** A row of the input box, with what is typed there. */
  inputRow?: RegExp
}

const isIdle = (status: ProgramScreen['status']) => (rows: Rows) => status(rows) === 'idle'

/** Of the other programs nothing is known but what all have in common. */
export const PROGRAM_SCREENS: Readonly<Partial<Record<HarnessId, ProgramScreen>>> = {
  claude: {
    status: claudeBusy,
    event: 'ClaudeScreen',
    alwaysTells: false,
    ready: claudePromptReady,
    restarted: claudeInputLine,
    inputEmpty: claudeInputEmpty,
    inputText: claudeInputText,
    inputRow: /^[❯>]\s(.+)/,
  },
  codex: {
    status: codexScreenStatus,
    event: 'CodexScreen',
    alwaysTells: true,
    ready: isIdle(codexScreenStatus),
    restarted: isIdle(codexScreenStatus),
    inputEmpty: codexInputEmpty,
    keptEnter: codexKeptEnter,
  },
  opencode: {
    status: opencodeScreenStatus,
    event: 'OpencodeScreen',
    alwaysTells: true,
    ready: isIdle(opencodeScreenStatus),
    restarted: isIdle(opencodeScreenStatus),
    inputEmpty: opencodeInputEmpty,
    inputRow: /^\s*┃\s+(.+)/,
  },
}

export const screenOf = (harness: string | undefined): ProgramScreen | undefined =>
  PROGRAM_SCREENS[harness as HarnessId]
