import { mkdir, open, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/** Longer than the slowest save with all its retries: a lock of this age was left by a process that is gone. */
const STALE_MS = 3000
const POLL_MS = 15

/**
 * Runs a read-change-write of `path` while no other process runs one. Should a lock ever be taken from a process
 * that still works, a change may be lost, but no file is harmed: writers never share a temporary file.
 */
export async function withFileLock<T>(path: string, task: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`
  await mkdir(dirname(path), { recursive: true })
  while (!(await create(lock))) {
    if (await isStale(lock)) await rm(lock, { force: true })
    else await wait(POLL_MS)
  }
  const takenAt = Date.now()
  try {
    return await task()
  } finally {
    // After that time it may belong to somebody else; if not, the next one finds it stale.
    if (Date.now() - takenAt < STALE_MS) await rm(lock, { force: true })
  }
}

async function create(lock: string): Promise<boolean> {
  try {
    const file = await open(lock, 'wx')
    await file.close()
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

async function isStale(lock: string): Promise<boolean> {
  try {
    // The clock may have been set back since: a lock from the future is as dead as an old one.
    return Math.abs(Date.now() - (await stat(lock)).mtimeMs) > STALE_MS
  } catch {
    return false // released just now
  }
}
