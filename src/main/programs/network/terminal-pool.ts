import { hostname } from 'node:os'
import { activeProfileId, globalPath } from '#main/base/platform'
import { readJsonSync } from '#shared/platform'

/**
 * The gateway of the Claude terminal pool is no part of this application. Whoever has switched the pool on must not
 * be sent out on his own account unawares, so those panes are refused.
 */
export function terminalPoolBlock(): string | undefined {
  const path = globalPath('claude-terminal-pool.json')
  const { enabled, profileId, computer } = readJsonSync<Record<string, unknown>>(path) ?? {}
  const here = String(computer).toLowerCase() === hostname().toLowerCase()
  if (enabled !== true || profileId !== activeProfileId() || !here) return undefined
  return `Claude Pool: шлюз пула в этой сборке недоступен. Выключите пул в ${path} или выберите другой аккаунт.`
}
