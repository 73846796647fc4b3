import type { AgentStatus, HarnessId } from '#shared/programs/harness'
import {
  claudeBoxBesideQuestion,
  claudeBusy,
  claudeHoldsPrompt,
  claudeInputEmpty,
  claudeInputLine,
  claudeInputText,
  claudePromptReady,
} from './claude.ts'
import { codexGoalStopped, codexInputEmpty, codexLastEnter, codexScreenStatus, type GoalStop } from './codex.ts'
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
  /** What became of an Enter whose text still stands in the input box: the program has it, or made a line end of it. */
  lastEnter?(rows: Rows): 'taken' | 'kept' | undefined
  /** The input box stands below an open question: an Enter sends what it holds, and answers nothing. */
  boxBesideQuestion?(rows: Rows): boolean
  /** Above the input box it says that the human has put a prompt aside. */
  holdsPrompt?(rows: Rows): boolean
  /** What has stopped the goal for which the program began turn after turn, unless the user did. */
  goalStopped?(rows: Rows): GoalStop | undefined
  /** A row of the input box, with what is typed there. */
  inputRow?: RegExp
  /** A pasted picture stands there without the blank behind its path, which comes with the next letter. */
  trimsPictures?: true
  /** It adds a blank behind a paste that stands there in short. */
  addsBlanks?: true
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
    boxBesideQuestion: claudeBoxBesideQuestion,
    holdsPrompt: claudeHoldsPrompt,
    inputRow: /^[❯>]\s(.+)/,
    trimsPictures: true,
  },
  codex: {
    status: codexScreenStatus,
    event: 'CodexScreen',
    alwaysTells: true,
    ready: isIdle(codexScreenStatus),
    restarted: isIdle(codexScreenStatus),
    inputEmpty: codexInputEmpty,
    lastEnter: codexLastEnter,
    goalStopped: codexGoalStopped,
  },
  opencode: {
    status: opencodeScreenStatus,
    event: 'OpencodeScreen',
    alwaysTells: true,
    ready: isIdle(opencodeScreenStatus),
    restarted: isIdle(opencodeScreenStatus),
    inputEmpty: opencodeInputEmpty,
    inputRow: /^\s*┃\s+(.+)/,
    addsBlanks: true,
  },
}

export const screenOf = (harness: string | undefined): ProgramScreen | undefined =>
  PROGRAM_SCREENS[harness as HarnessId]
