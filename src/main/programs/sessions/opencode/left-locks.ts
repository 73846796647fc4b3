import { readdir, readFile, rm } from 'node:fs/promises'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { pidAlive } from '#shared/platform'
import type { Env } from './command.ts'

/** Whoever takes a lock names himself right after that. */
const NAMELESS_MS = 1000

async function isLeft(lock: string): Promise<boolean> {
  const holder = async () =>
    objectOrEmpty(parsedOrNothing(await readFile(join(lock, 'meta.json'), 'utf8').catch(() => '')))
  let { pid, hostname: host } = await holder()
  if (pid === undefined) {
    await sleep(NAMELESS_MS)
    ;({ pid, hostname: host } = await holder())
  }
  return typeof pid !== 'number' || (host === hostname() && !pidAlive(pid))
}

/**
 * Beside whatever it is asked, 1.x installs a package for plugins, and ends without letting go of the lock for that; so does
 * one that is killed. A pane or chat needs this package: it would do nothing for up to a minute, until such a lock counts as
 * abandoned.
 */
export async function removeLeftLocks({ XDG_STATE_HOME: state }: Env): Promise<void> {
  const folder = join(state?.trim() || join(homedir(), '.local', 'state'), 'opencode', 'locks')
  const names = await readdir(folder).catch(() => [])
  await Promise.all(
    names.map(async (name) => {
      const lock = join(folder, name)
      if (!name.endsWith('.lock') || !(await isLeft(lock))) return
      await rm(lock, { recursive: true, force: true }).catch(() => {}) // it is abandoned a minute later all the same
    }),
  )
}
