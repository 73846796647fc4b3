import { rmSync } from 'node:fs'
import { yeltoPath } from '#main/platform'
import { writeJsonAtomicSync } from '#shared/platform'
import type { LaunchServices } from './launch-services.ts'

/** The pane's own settings for Claude Code, laid over the user's: variables that only this pane's program gets. */
export const writePaneClaudeSettings: LaunchServices['writePaneClaudeSettings'] = ({ paneId }, env) => {
  const file = yeltoPath('pane-skills', `${paneId}.json`)
  try {
    if (Object.keys(env).length > 0) {
      writeJsonAtomicSync(file, { env }, { backup: false, mode: 0o600 })
      return file
    }
    rmSync(file, { force: true })
  } catch (error) {
    // The program starts all the same, with the user's settings alone.
    console.error('[harness] настройки панели не записаны:', error)
  }
  return null
}
