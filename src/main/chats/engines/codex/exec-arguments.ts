import type { ChatEngineConfig } from '../../engine.ts'
import { mcpServersOf } from './shared.ts'

export const hasFullAccess = ({ permissionMode }: ChatEngineConfig) => permissionMode === 'bypassPermissions'

/** Each leaf as `path.to.it=value`. */
function leavesOf(value: unknown, path: string[] = []): string[] {
  if (value === undefined) return []
  if (typeof value !== 'object' || value === null) return [`${path.join('.')}=${JSON.stringify(value)}`]
  return Object.entries(value).flatMap(([key, inner]) => leavesOf(inner, [...path, key]))
}

export function execArgs(config: ChatEngineConfig, imagePaths: string[] = []): string[] {
  const { sessionId, model, effort, providerConfig } = config
  const override = (setting: string) => ['-c', setting]
  const servers = Object.entries(mcpServersOf(config)).flatMap(([name, { url }]) =>
    leavesOf(url, ['mcp_servers', name, 'url']),
  )
  return [
    ...[...leavesOf(providerConfig).reverse(), ...servers.reverse()].flatMap(override),
    'exec',
    ...(sessionId ? ['resume', sessionId] : []),
    ...['--json', '--skip-git-repo-check'],
    ...override('approval_policy="never"'),
    ...override(`sandbox_mode="${hasFullAccess(config) ? 'danger-full-access' : 'read-only'}"`),
    ...(model ? ['-m', model] : []),
    ...(effort ? override(`model_reasoning_effort=${JSON.stringify(effort)}`) : []),
    ...imagePaths.flatMap((path) => ['-i', path]),
    ...(imagePaths.length > 0 ? ['--'] : []), // or the dash would be taken for one more picture
    '-', // the prompt comes on the standard input
  ]
}
