import { join } from 'node:path'
import { installScript } from '#main/base/platform'

/**
 * Puts a plugin of ours in place; false when it could not be written. A plugin in a configuration must be a folder with an
 * `index.js`. The log calls it by its title.
 */
export function installOpencodePlugin(folder: string, text: string, title: string): boolean {
  try {
    installScript(join(folder, 'index.js'), text)
    return true
  } catch (error) {
    console.error(`[opencode] ${title} не записан:`, error)
    return false
  }
}
