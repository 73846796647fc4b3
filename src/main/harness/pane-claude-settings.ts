import { rmSync } from 'node:fs'
import { paneFile, yeltoPath } from '#main/platform'
import { writeJsonAtomicSync } from '#shared/platform'

/** The pane's own settings for Claude Code, laid over the user's: variables that only this pane's program gets. */
export function writePaneClaudeSettings(paneId: string, env: Record<string, string>): string | undefined {
  const file = paneFile(yeltoPath('pane-skills'), paneId, '.json')
  if (!file) return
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
}
