import { codexOverrides } from '#main/base/platform'
import { codexServer } from '#main/base/rpc'
import type { ChatEngineConfig } from '../../engine.ts'
import { mcpServersOf, TEAM_SERVER } from './shared.ts'

export const hasFullAccess = ({ permissionMode }: ChatEngineConfig) => permissionMode === 'bypassPermissions'

const TEAM_TOKEN = 'YELTO_TEAM_TOKEN'

/** Every user of the machine can read a command line, and our server's address ends with the chat's access to it. */
export function withHiddenToken(config: ChatEngineConfig): ChatEngineConfig {
  const { mcpUrl, env } = config
  if (!mcpUrl) return config
  const way = codexServer(mcpUrl, TEAM_TOKEN, env)
  return {
    ...config,
    env: { ...env, ...way.env },
    mcpUrl: undefined,
    mcpServers: { [TEAM_SERVER]: way.server, ...config.mcpServers },
  }
}

/** `codex exec` by itself leaves out the settings of a project that the user has not told Codex to trust. */
export function execArgs(config: ChatEngineConfig, imagePaths: string[] = []): string[] {
  const { sessionId, model, effort } = config
  // Versions without a server have no switches for skills, and would stumble over them.
  const { skills: _unknown, ...providerConfig } = config.providerConfig ?? {}
  const override = (setting: string) => ['-c', setting]
  const servers = codexOverrides(mcpServersOf(config), 'mcp_servers')
  return [
    ...[...codexOverrides(providerConfig).reverse(), ...servers.reverse()].flatMap(override),
    'exec',
    ...(sessionId ? ['resume', sessionId] : []),
    '--json',
    '--skip-git-repo-check',
    ...override('approval_policy="never"'),
    ...override(`sandbox_mode="${hasFullAccess(config) ? 'danger-full-access' : 'read-only'}"`),
    ...(model ? ['-m', model] : []),
    ...(effort ? override(`model_reasoning_effort=${JSON.stringify(effort)}`) : []),
    ...imagePaths.flatMap((path) => ['-i', path]),
    ...(imagePaths.length > 0 ? ['--'] : []), // or the dash would be taken for one more picture
    '-', // the prompt comes on the standard input
  ]
}
