import { readdir, readFile, rm } from 'node:fs/promises'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { pidAlive } from '#shared/platform'
import type { Env } from './command.ts'

/**
 * Beside whatever it is asked, 1.x installs a package for plugins, and ends without letting go of the lock for that. A
 * pane needs this package: it would show nothing for up to a minute, until such a lock counts as abandoned.
 */
export async function removeLeftLocks({ XDG_STATE_HOME: state }: Env): Promise<void> {
  const folder = join(state?.trim() || join(homedir(), '.local', 'state'), 'opencode', 'locks')
  for (const name of await readdir(folder).catch(() => [])) {
    const lock = join(folder, name)
    const holder = objectOrEmpty(parsedOrNothing(await readFile(join(lock, 'meta.json'), 'utf8').catch(() => '')))
    if (typeof holder.pid !== 'number' || holder.hostname !== hostname() || pidAlive(holder.pid)) continue
    await rm(lock, { recursive: true, force: true }).catch(() => {}) // it is abandoned a minute later all the same
  }
}
