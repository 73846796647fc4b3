import { join } from 'node:path'
import { globalPath, installScript } from '#main/base/platform'
import plugin from './scripts/opencode-status.js?raw'

/** One folder for all profiles of the machine. A plugin in a configuration must be a folder with an `index.js`. */
export const opencodePluginDir = (): string => globalPath('opencode', 'yelto-status')

/** Puts the status plugin in place; false when it could not be written. */
export function syncOpencodePlugin(): boolean {
  try {
    installScript(join(opencodePluginDir(), 'index.js'), plugin)
    return true
  } catch (error) {
    console.error('[opencode] плагин статуса не записан:', error)
    return false
  }
}
