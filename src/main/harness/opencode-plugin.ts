import { globalPath } from '#main/platform'
import { installScript } from './installed-script.ts'
import plugin from './scripts/opencode-status.js?raw'

/** OpenCode's configuration folder for our panes: one for all profiles of the machine. */
export const opencodeConfigDir = (): string => globalPath('opencode')
export const opencodePluginPath = (): string => globalPath('opencode', 'plugins', 'yelto-status.js')

/** Puts the status plugin in place; false when it could not be written. */
export function syncOpencodePlugin(): boolean {
  try {
    installScript(opencodePluginPath(), plugin)
    return true
  } catch (error) {
    console.error('[opencode] плагин статуса не записан:', error)
    return false
  }
}
