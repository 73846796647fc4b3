import { mkdir, open, readFile, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pidAlive } from './environment.ts'
import { PRIVATE_FOLDER } from './private-folders.ts'

/** Far longer than it takes to write a name into a new lock: one of this age without a living owner was left behind. */
const ORPHANED_MS = 3000
/** A busy disk holds a save up for seconds, but not for this long: the owner's number has gone to another program. */
const STALE_MS = 30_000
const POLL_MS = 15

/**
 * Runs a read-change-write of `path` while no other process runs one. Should a lock ever be taken from a process
 * that still works, a change may be lost, but no file is harmed: writers never share a temporary file.
 */
export async function withFileLock<T>(path: string, task: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`
  await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
  while (!(await create(lock))) {
    if (await isStale(lock)) await rm(lock, { force: true })
    else await wait(POLL_MS)
  }
  const takenAt = Date.now()
  try {
    return await task()
  } finally {
    // After that time the lock may belong to somebody else; if not, the next one finds it stale.
    if (Date.now() - takenAt < STALE_MS) await rm(lock, { force: true })
  }
}

async function create(lock: string): Promise<boolean> {
  try {
    const file = await open(lock, 'wx')
    // On a full disk the lock stays without a name, and the task is the one to tell of it.
    await file.writeFile(String(process.pid)).catch(() => {})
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
    const age = Math.abs(Date.now() - (await stat(lock)).mtimeMs)
    return age > STALE_MS || (age > ORPHANED_MS && !pidAlive(Number(await readFile(lock, 'utf8'))))
  } catch {
    return false // released just now
  }
}
