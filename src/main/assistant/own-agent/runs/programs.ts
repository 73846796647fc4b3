// The command lines of agent programs whose only tools are the application's own.

import { APP_TOOLS } from '#main/assistant/app-tools'
import type { PlanEffort } from '#shared/assistant'

export const SERVER_NAME = 'yelto-app'
/** Codex gives up on a call after a minute otherwise; the longest wait of a tool is an hour. */
const TOOL_TIMEOUT_S = 3660
const TOKEN_ENV = 'YELTO_APP_TOKEN'

export interface ProgramOptions {
  model: string
  effort: PlanEffort | ''
}

export interface ClaudeOptions extends ProgramOptions {
  configFile: string
  briefFile: string
  maxTurns: number
  /** For a version that does not know the options which take its own tools away. */
  legacy: boolean
}

const allowedToolNames = (): string[] => APP_TOOLS.map(({ name }) => `mcp__${SERVER_NAME}__${name}`)

export function claudeArgs({ configFile, briefFile, maxTurns, legacy, model, effort }: ClaudeOptions): string[] {
  return [
    ...['-p', '--output-format', 'stream-json', '--verbose', '--max-turns', String(maxTurns)],
    ...['--append-system-prompt-file', briefFile, '--mcp-config', configFile],
    // No tools of its own, and no servers of the user's.
    ...(legacy ? [] : ['--tools', '', '--strict-mcp-config']),
    ...['--allowedTools', allowedToolNames().join(',')],
    // Nobody can answer its questions. With all its own tools an old version must not do without them.
    ...(legacy ? [] : ['--permission-mode', 'bypassPermissions']),
    ...(model ? ['--model', model] : []),
    ...(effort && !legacy ? ['--effort', effort] : []),
  ]
}

/** The token stays out of the command line, which every user of the machine can read. */
export function codexLaunch(mcpUrl: string, { model, effort }: ProgramOptions) {
  const start = mcpUrl.lastIndexOf('/') + 1
  const server = `mcp_servers.${SERVER_NAME.replace('-', '_')}`
  const settings = [
    'approval_policy="never"',
    `${server}.url=${JSON.stringify(mcpUrl.slice(0, start))}`,
    `${server}.bearer_token_env_var=${JSON.stringify(TOKEN_ENV)}`,
    `${server}.tool_timeout_sec=${TOOL_TIMEOUT_S}`,
    // Otherwise "never" refuses every tool that changes something.
    `${server}.default_tools_approval_mode="approve"`,
  ]
  const codexEffort = effort === 'xhigh' || effort === 'max' ? 'high' : effort
  const args = [
    ...['exec', '--json', '--skip-git-repo-check', '-s', 'read-only'],
    ...settings.flatMap((setting) => ['-c', setting]),
    ...(model ? ['-m', model] : []),
    ...(codexEffort ? ['-c', `model_reasoning_effort=${JSON.stringify(codexEffort)}`] : []),
    '-',
  ]
  return { args, env: { [TOKEN_ENV]: mcpUrl.slice(start) } }
}
