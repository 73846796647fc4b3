import { rmSync } from 'node:fs'
import { paneFile, yeltoPath } from '#main/platform'
import { writeJsonAtomicSync } from '#shared/platform'

/** What this hook prints goes into the conversation. Its command is run by a POSIX shell on every system. */
function hooksTelling(noteFile: string) {
  const command = `cat '${noteFile.replaceAll("'", `'\\''`)}'`
  return { SessionStart: [{ matcher: 'resume', hooks: [{ type: 'command', command }] }] }
}

/** The pane's own settings for Claude Code, laid over the user's: what only this pane's program gets. */
export function writePaneClaudeSettings(
  paneId: string,
  env: Record<string, string>,
  resumeNoteFile?: string,
): string | undefined {
  const file = paneFile(yeltoPath('pane-skills'), paneId, '.json')
  if (!file) return
  try {
    if (Object.keys(env).length > 0 || resumeNoteFile) {
      writeJsonAtomicSync(
        file,
        { env, ...(resumeNoteFile && { hooks: hooksTelling(resumeNoteFile) }) },
        { backup: false, mode: 0o600 },
      )
      return file
    }
    rmSync(file, { force: true })
  } catch (error) {
    // The program starts all the same, with the user's settings alone.
    console.error('[harness] настройки панели не записаны:', error)
  }
}
