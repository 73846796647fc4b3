import { globalPath } from '#main/base/platform'
import { installOpencodePlugin } from '#main/programs/sessions'
import plugin from './scripts/opencode-status.js?raw'

/** One folder for all profiles of the machine. */
export const opencodePluginDir = (): string => globalPath('opencode', 'yelto-status')

/** Puts the status plugin in place; false when it could not be written. */
export const syncOpencodePlugin = (): boolean => installOpencodePlugin(opencodePluginDir(), plugin, 'плагин статуса')
