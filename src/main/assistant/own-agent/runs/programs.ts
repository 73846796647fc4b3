// The command lines of agent programs whose only tools are the application's own.

import { APP_TOOLS } from '#main/assistant/app-tools'
import { tomlStr } from '#main/base/platform'
import { codexServer } from '#main/base/rpc'
import { CODEX_ASKS_NOBODY, claudeArgs, codexArgs, modelArgs } from '#main/programs/one-shot'
import type { PlanEffort } from '#shared/assistant'

export const SERVER_NAME = 'yelto-app'
/**
 * The longest wait of a tool is an hour. Otherwise Codex gives up on a call after a minute, and Claude Code when the user's
 * `MCP_TOOL_TIMEOUT` says so.
 */
export const TOOL_TIMEOUT_S = 3660
/** Otherwise Codex cuts the middle out of a tool's long answer, such as the list of many workspaces, even if asked for all. */
const LONGEST_ANSWER_TOKENS = 125_000
const TOKEN_ENV = 'YELTO_APP_TOKEN'

export interface ProgramOptions {
  model: string
  effort: PlanEffort | ''
  env: Record<string, string>
}

export interface ClaudeOptions extends ProgramOptions {
  configFile: string
  briefFile: string
  maxTurns: number
  /** For a version that does not know the options which take its own tools away. */
  legacy: boolean
}

const allowedToolNames = (): string[] => APP_TOOLS.map(({ name }) => `mcp__${SERVER_NAME}__${name}`)

export function claudeRunArgs({
  configFile,
  briefFile,
  maxTurns,
  env,
  legacy,
  model,
  effort,
}: ClaudeOptions): string[] {
  return [
    ...claudeArgs({ promptFile: briefFile, maxTurns, env }),
    '--mcp-config',
    configFile,
    // No tools of its own, and no servers of the user's.
    ...(legacy ? [] : ['--tools', '', '--strict-mcp-config']),
    '--allowedTools',
    allowedToolNames().join(','),
    // No one can answer Claude's questions. An old version, which keeps all its own tools, must ask nevertheless.
    ...(legacy ? [] : ['--permission-mode', 'bypassPermissions']),
    ...modelArgs({ model, effort: legacy ? '' : effort }),
  ]
}

export function codexLaunch(mcpUrl: string, { model, effort, env }: ProgramOptions) {
  const way = codexServer(mcpUrl, TOKEN_ENV, env)
  const server = `mcp_servers.${SERVER_NAME.replace('-', '_')}`
  const settings = [
    CODEX_ASKS_NOBODY,
    `tool_output_token_limit=${LONGEST_ANSWER_TOKENS}`,
    ...Object.entries(way.server).map(([name, value]) => `${server}.${name}=${tomlStr(value)}`),
    `${server}.tool_timeout_sec=${TOOL_TIMEOUT_S}`,
    // Without this the approval policy "never" refuses every tool that changes something.
    `${server}.default_tools_approval_mode="approve"`,
  ]
  return { args: codexArgs({ settings, env, model, effort }), env: way.env }
}
