import { globalPath } from '#main/base/platform'
import type { Env } from './command.ts'
import { installOpencodePlugin } from './plugin.ts'
import plugin from './scripts/opencode-commands.js?raw'

/**
 * The commands of OpenCode's agent inherit its environment. So that they get the user's values of the variables `changed`,
 * OpenCode needs this plugin in its configuration and these variables. Nothing when the plugin could not be written.
 */
export function usersCommandEnv(changed: string[], usersEnv: Env): { plugin: string; env: Env } | undefined {
  const folder = globalPath('opencode', 'yelto-commands')
  if (!installOpencodePlugin(folder, plugin, 'плагин окружения команд')) return undefined
  const values = Object.fromEntries(changed.map((name) => [name, usersEnv[name] ?? null]))
  return { plugin: folder, env: { YELTO_OC_COMMAND_ENV: JSON.stringify(values) } }
}
