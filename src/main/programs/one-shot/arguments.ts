import { CLAUDE_TOKEN, codexConfig, keyCommand } from '#main/base/platform'
import { codexHome } from '#main/programs/sessions'
import { objectOrEmpty, words } from '#shared/base'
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
  /** What the program gets beside the application's own environment. */
  env?: Record<string, string>
  /** Takes the place of the program's own system prompt. */
  isWholePrompt?: boolean
  /** Absent for a program that stays and takes one message after the other. */
  maxTurns?: number
}

/** Everybody on the machine can read a command line. */
const SECRETS = ['CLAUDE_CODE_OAUTH_TOKEN', 'ANTHROPIC_AUTH_TOKEN', CLAUDE_TOKEN]

/**
 * The user's own settings, which may name another proxy or another key, win over the environment, but not over these. His
 * hooks are for his own work: one says that Claude has finished, another sends the program back before it may answer. So is
 * his usual mode: while it plans, the program is told to describe changes and to order none. The agent that he works with has
 * instructions and tools of its own and none of ours, and a style for learners leaves a part of the work to him.
 */
function settingsArgs({ env = {} }: Pick<ClaudeOptions, 'env'>): string[] {
  const told = Object.entries(env).filter(([name, value]) => !value || !SECRETS.includes(name))
  const settings = {
    disableAllHooks: true,
    permissions: { defaultMode: 'default' },
    agent: '',
    outputStyle: 'default',
    // It would read each file that the text names by "@path", and the text may quote a page or an agent's output.
    env: { ...Object.fromEntries(told), CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1' },
    // A key that a command of the user prints would win over the account's token.
    ...(env.CLAUDE_CODE_OAUTH_TOKEN && { apiKeyHelper: '' }),
    ...(env[CLAUDE_TOKEN] && { apiKeyHelper: keyCommand(CLAUDE_TOKEN) }),
  }
  return ['--settings', JSON.stringify(settings)]
}

/** Claude Code without a terminal. What it may use comes behind. */
export const claudeArgs = ({ promptFile, isWholePrompt, maxTurns, env }: ClaudeOptions): string[] => [
  '-p',
  ...(maxTurns ? [] : ['--input-format', 'stream-json']),
  ...words('--output-format stream-json --verbose'),
  ...(maxTurns ? ['--max-turns', String(maxTurns)] : []),
  isWholePrompt ? '--system-prompt-file' : '--append-system-prompt-file',
  promptFile,
  ...settingsArgs({ env }),
]

/** Codex must not ask for approval: no one is there to answer. */
export const CODEX_ASKS_NOBODY = 'approval_policy="never"'

/** The sandbox only keeps Codex from writing: with these tools it would read any file of the user's. */
const WITHOUT_FILES = ['features.shell_tool=false', 'features.view_image=false']

const USERS_OWN_FEATURES = ['apps', 'hooks', 'plugins']

type Env = Readonly<Record<string, string>>

/**
 * What the user has given Codex for his own work: each answer would wait until his servers have started, and the sandbox
 * doesn't hold for their tools.
 */
function withoutUsersOwn(env?: Env): string[] {
  const servers = Object.keys(objectOrEmpty(codexConfig(codexHome(env)).mcp_servers))
  // Only in a table can a name have a dot in it, and it would take the place of all that is told of servers before it.
  const dotted = servers.filter((name) => name.includes('.')).map((name) => `${JSON.stringify(name)}={enabled=false}`)
  return [
    ...(dotted.length > 0 ? [`mcp_servers={${dotted.join(',')}}`] : []),
    ...servers.filter((name) => !name.includes('.')).map((name) => `mcp_servers.${name}.enabled=false`),
    ...USERS_OWN_FEATURES.map((name) => `features.${name}=false`),
    'notify=[]',
  ]
}

interface CodexOptions extends ModelOptions {
  /** As in its configuration file. */
  settings: readonly string[]
  /** What Codex gets beside the application's own environment. */
  env: Env | undefined
  answerFile?: string
}

/**
 * Codex without a terminal, which neither reads nor changes files, has no tools but those that `settings` give it, and takes
 * its prompt from the standard input.
 */
export function codexArgs({ settings, env, answerFile, model, effort }: CodexOptions): string[] {
  const known = effort === 'xhigh' || effort === 'max' ? 'high' : effort
  return [
    ...words('exec --json --skip-git-repo-check -s read-only'),
    ...[...withoutUsersOwn(env), ...settings, ...WITHOUT_FILES].flatMap((setting) => ['-c', setting]),
    ...(answerFile ? ['--output-last-message', answerFile] : []),
    ...(model ? ['-m', model] : []),
    ...(known ? ['-c', `model_reasoning_effort=${JSON.stringify(known)}`] : []),
    '-',
  ]
}
