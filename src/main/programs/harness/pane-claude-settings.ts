import { rmSync } from 'node:fs'
import { paneFile, withoutUncheckedMode, yeltoPath } from '#main/base/platform'
import { messageOf } from '#shared/base'
import { PRIVATE_FILE, replaceTextSync, shellWord } from '#shared/platform'

export const paneSettingsFile = (paneId: string): string | undefined =>
  paneFile(yeltoPath('pane-skills'), paneId, '.json')

export const paneServersFile = (paneId: string): string | undefined =>
  paneFile(yeltoPath('pane-servers'), paneId, '.json')

/**
 * What this hook prints goes into the conversation, with the next prompt: what Claude Code hears at its start is lost when
 * it ends before one. On Windows PowerShell may run the command, which knows all these words too.
 */
function hooksTelling(noteFile: string) {
  const file = shellWord(noteFile)
  return { UserPromptSubmit: [{ hooks: [{ type: 'command', command: `cat ${file}; rm ${file}; exit 0` }] }] }
}

export interface PaneClaudeSettings {
  /** "off" or "on" by the names of skills */
  skillOverrides: Record<string, unknown>
  /** may hold credentials */
  env: Record<string, string>
  apiKeyHelper?: string
  resumeNoteFile?: string
  addedFolders?: string[]
}

/**
 * The pane's own settings for Claude Code, laid over the user's: what only this pane's program gets. Fails when the way
 * out or the account can't be written down: with the user's settings alone the program would take another one, and send
 * his own login to a service that has a key of its own.
 */
export function writePaneClaudeSettings(
  paneId: string,
  { skillOverrides, env, apiKeyHelper, resumeNoteFile, addedFolders = [] }: PaneClaudeSettings,
): string | undefined {
  const file = paneSettingsFile(paneId)
  if (!file) return
  const hooks = resumeNoteFile ? hooksTelling(resumeNoteFile) : {}
  // `--add-dir` would also bring the skills of these folders.
  const permissions = addedFolders.length > 0 ? { additionalDirectories: addedFolders } : {}
  const filled: [string, unknown][] = Object.entries({ skillOverrides, env, hooks, permissions }).filter(
    ([, part]) => Object.keys(part).length > 0,
  )
  filled.push(...Object.entries(withoutUncheckedMode(env)))
  if (apiKeyHelper !== undefined) filled.push(['apiKeyHelper', apiKeyHelper])
  try {
    if (filled.length > 0) {
      const text = `${JSON.stringify(Object.fromEntries(filled), null, 2)}\n`
      replaceTextSync(file, text, { mode: PRIVATE_FILE, flush: false })
      return file
    }
    rmSync(file, { force: true })
  } catch (error) {
    console.error('[harness] настройки панели не записаны:', error)
    if (Object.keys(env).length === 0 && apiKeyHelper === undefined) return
    const reason = 'не записаны выбранные для агента сеть и аккаунт. Проверьте место на диске'
    throw new Error(`${reason} (${messageOf(error)})`, { cause: error })
  }
}

/** The servers that only this pane's program gets. Without them it can still do much. */
export function writePaneServers(paneId: string, mcpServers: Record<string, unknown> = {}): string | undefined {
  const file = paneServersFile(paneId)
  if (!file || Object.keys(mcpServers).length === 0) return undefined
  try {
    replaceTextSync(file, JSON.stringify({ mcpServers }), { mode: PRIVATE_FILE, flush: false })
    return file
  } catch (error) {
    console.error('[harness] серверы панели не записаны:', error)
    return undefined
  }
}
