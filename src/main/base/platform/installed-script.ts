import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { PRIVATE_FILE, PRIVATE_FOLDER, renameWithRetrySync } from '#shared/platform'

function holds(path: string, text: string): boolean {
  try {
    return readFileSync(path, 'utf8') === text
  } catch {
    return false
  }
}

/**
 * Puts a script of ours in place, unless it is there already. It is replaced as a whole: an agent program may be
 * starting the old one at this moment.
 */
export function installScript(path: string, text: string): void {
  if (holds(path, text)) return
  mkdirSync(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
  const fresh = `${path}.${process.pid}.tmp`
  try {
    writeFileSync(fresh, text, { mode: PRIVATE_FILE })
    renameWithRetrySync(fresh, path)
  } catch (error) {
    rmSync(fresh, { force: true })
    throw error
  }
}
