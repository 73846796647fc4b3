import { mkdir, open, rm } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { serialQueues } from '#shared/base'
import { pidAlive } from './environment.ts'
import { isMissing, readWithRetry } from './file-retry.ts'
import { PRIVATE_FOLDER } from './private-folders.ts'

/** Far longer than it takes to write a name into a new lock: one of this age without a living owner was left behind. */
const ORPHANED_MS = 3000
/** A busy disk holds a save up for seconds, but not for this long: the owner's number has gone to another program. */
const STALE_MS = 30_000
const POLL_MS = 15

/** Those of this process take turns without looking at the disk. */
const turns = serialQueues()

/**
 * Runs a read-change-write of `path` while nobody else runs one, here or in another process. Should a lock ever be taken
 * from a process that still works, a change may be lost, but no file is harmed: writers never share a temporary file.
 */
export const withFileLock = <T>(path: string, task: () => Promise<T>): Promise<T> =>
  turns.run(resolve(path), () => underFileLock(path, task))

async function underFileLock<T>(path: string, task: () => Promise<T>): Promise<T> {
  const lock = `${path}.lock`
  await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
  while (!(await create(lock))) {
    if (!(await clearStaleLock(lock, isStale))) await wait(POLL_MS)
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
    // Windows refuses the name for as long as somebody still reads the lock that was just given back.
    const file = await readWithRetry(() => open(lock, 'wx'))
    // On a full disk the lock stays without a name, and the task is the one to tell of it.
    await file.writeFile(String(process.pid)).catch(() => {})
    await file.close()
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

function isStale({ text, writtenAt }: LockFile): boolean {
  // The clock may have been set back since: a lock from the future is as dead as an old one.
  const age = Math.abs(Date.now() - writtenAt)
  return age > STALE_MS || (age > ORPHANED_MS && !pidAlive(Number(text)))
}

export interface LockFile {
  text: string
  writtenAt: number
}

async function readLock(path: string): Promise<LockFile | undefined> {
  const file = await readWithRetry(() => open(path)).catch((error) => {
    if (!isMissing(error)) throw error // else it was released just now
  })
  if (!file) return undefined
  try {
    return { writtenAt: (await file.stat()).mtimeMs, text: await file.readFile('utf8') }
  } finally {
    await file.close()
  }
}

/**
 * Takes away a lock that was left behind; false when it was not. One process at a time does so: the second would take away
 * what somebody has put there since. Rejects where nothing can be taken away, as on a disk that is only read by now: who
 * waits for such a lock would wait for ever.
 */
export async function clearStaleLock(path: string, isLeft: (lock: LockFile) => boolean): Promise<boolean> {
  const isThere = async () => {
    const lock = await readLock(path)
    return lock !== undefined && isLeft(lock)
  }
  if (!(await isThere())) return false
  const turn = `${path}.clear`
  if (!(await create(turn))) {
    const { writtenAt = Date.now() } = (await readLock(turn)) ?? {}
    // It takes a moment, unless the process ended in it.
    if (Math.abs(Date.now() - writtenAt) > STALE_MS) await rm(turn, { force: true })
    return false
  }
  try {
    const isStill = await isThere()
    if (isStill) await rm(path, { force: true })
    return isStill
  } finally {
    await rm(turn, { force: true })
  }
}
