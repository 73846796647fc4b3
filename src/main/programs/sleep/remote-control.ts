import { join } from 'node:path'
import { claudeConfigJson, claudeHome, readForeignObject } from '#main/base/platform'

/** Claude Code shows this below its input when the user has connected the session himself. */
const CONNECTED = /(?:\/rc|Remote Control) (?:active|reconnecting)/
const EACH_SESSION = 'remoteControlAtStartup'

/** Whether a session of Claude Code hears the user's phone. Where each one does by his settings, it shows no sign of that. */
export async function hearsPhone(rows: readonly string[]): Promise<boolean> {
  if (rows.some((row) => CONNECTED.test(row))) return true
  const settings = await readForeignObject(join(claudeHome(), 'settings.json'))
  // Earlier versions keep it there.
  const choice = settings?.[EACH_SESSION] ?? (await readForeignObject(claudeConfigJson()))?.[EACH_SESSION]
  return choice === true
}
