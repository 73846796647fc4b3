import { words } from '#shared/base'
import type { ProgramWith } from '#shared/programs/harness'

export type Provider = ProgramWith<'oneShot'>

interface ModelOptions {
  /** Empty or absent for the program's own. */
  model?: string
  effort?: string
}

export const modelArgs = ({ model, effort }: ModelOptions): string[] => [
  ...(model ? ['--model', model] : []),
  ...(effort ? ['--effort', effort] : []),
]

interface ClaudeOptions {
  /** Holds what the program is told about itself. */
  promptFile: string
  /** Takes the place of the program's own system prompt. */
  isWholePrompt?: boolean
  /** Absent for a program that stays and takes one message after the other. */
  maxTurns?: number
}

/** Claude Code without a terminal. What it may use comes behind. */
export const claudeArgs = ({ promptFile, isWholePrompt, maxTurns }: ClaudeOptions): string[] => [
  '-p',
  ...(maxTurns ? [] : ['--input-format', 'stream-json']),
  ...words('--output-format stream-json --verbose'),
  ...(maxTurns ? ['--max-turns', String(maxTurns)] : []),
  isWholePrompt ? '--system-prompt-file' : '--append-system-prompt-file',
  promptFile,
]

/** Codex must not ask for approval: no one is there to answer. */
export const CODEX_ASKS_NOBODY = 'approval_policy="never"'

/** The sandbox only keeps Codex from writing: with these tools it would read any file of the user's. */
const WITHOUT_FILES = ['features.shell_tool=false', 'features.view_image=false']

interface CodexOptions extends ModelOptions {
  /** As in its configuration file. */
  settings: readonly string[]
  answerFile?: string
}

/** Codex without a terminal, which neither reads nor changes files and takes its prompt from the standard input. */
export function codexArgs({ settings, answerFile, model, effort }: CodexOptions): string[] {
  const known = effort === 'xhigh' || effort === 'max' ? 'high' : effort
  return [
    ...words('exec --json --skip-git-repo-check -s read-only'),
    ...[...settings, ...WITHOUT_FILES].flatMap((setting) => ['-c', setting]),
    ...(answerFile ? ['--output-last-message', answerFile] : []),
    ...(model ? ['-m', model] : []),
    ...(known ? ['-c', `model_reasoning_effort=${JSON.stringify(known)}`] : []),
    '-',
  ]
}
