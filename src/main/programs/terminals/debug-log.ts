import { appendFile, rename, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { serialQueue } from '#shared/base'
import { PRIVATE_FILE } from '#shared/platform'

const TERM_DEBUG_MAX = 1_000_000

const appends = serialQueue()

/**
 * Adds a line to the terminals' diagnostics. They always lie in the home folder, so that one file tells of all
 * profiles; they never fail their caller.
 */
export function appendTermDebug(record: object): Promise<void> {
  const line = `${JSON.stringify({ t: new Date().toISOString(), ...record })}\n`
  return appends.run(() => append(line)).catch(() => {})
}

async function append(line: string) {
  const path = join(homedir(), '.yeltocode', 'term-debug.log')
  const size = await stat(path).then(
    (file) => file.size,
    () => 0,
  )
  if (size > TERM_DEBUG_MAX) await rename(path, `${path}.1`).catch(() => {}) // then the log keeps growing
  await appendFile(path, line, { mode: PRIVATE_FILE })
}
