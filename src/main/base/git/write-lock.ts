import { randomUUID } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { objectOrEmpty, parsedOrNothing, serialQueues } from '#shared/base'
import { clearStaleLock, type LockFile, pathKey, pidAlive, writeIfMissing } from '#shared/platform'
import { requireOwnRepository } from './ownership.ts'
import { commonDirOf, topLevelOf } from './repository.ts'

/** Another process writes to the repository. Nothing has been done. */
export class GitBusyError extends Error {
  constructor() {
    super(
      'Git занят другой операцией YeltoCode. После сбоя сначала проверьте результат операции и файл yelto-write.lock.',
    )
  }
}

/** A writer names itself within moments: a lock without a name that is this old was left by a crash. */
const NAMELESS_MS = 60_000
/** The clock may be set right some time after a start. */
const CLOCK_ERROR_MS = 10 * 60_000

const lookups = serialQueues()
const writes = serialQueues()

const textOf = (path: string) => readFile(path, 'utf8').catch(() => undefined)

function pidIn(text: string): number | undefined {
  const { pid } = objectOrEmpty(parsedOrNothing(text))
  return Number.isInteger(pid) && Number(pid) > 0 ? Number(pid) : undefined
}

/** The machine has been started since, and the id belongs to another program by now. */
function isFromEarlierStart(text: string): boolean {
  const { createdAt, upFor } = objectOrEmpty(parsedOrNothing(text))
  const up = uptime() * 1000
  // After a crash the machine may be back within a minute, but has not been up for as long as it was.
  return Number(upFor) > up + CLOCK_ERROR_MS || Number(createdAt) < Date.now() - up - CLOCK_ERROR_MS
}

/** Our own id counts as stale: within this process the queue lets no second writer come this far. */
function isStale({ text, writtenAt }: LockFile): boolean {
  const pid = pidIn(text)
  if (pid) return pid === process.pid || !pidAlive(pid) || isFromEarlierStart(text)
  return Date.now() - writtenAt > NAMELESS_MS
}

/** Rejects with a `GitBusyError` while another process has the lock. In this one, callers take turns themselves. */
export async function underLock<T>(path: string, operation: () => Promise<T>): Promise<T> {
  const now = { createdAt: Date.now(), upFor: Math.round(uptime() * 1000) }
  const record = JSON.stringify({ pid: process.pid, operationId: randomUUID(), ...now })
  if (!(await writeIfMissing(path, record))) {
    if (await clearStaleLock(path, isStale)) console.warn(`[git] снят протухший замок записи ${path}`)
    if (!(await writeIfMissing(path, record))) throw new GitBusyError()
  }
  try {
    return await operation()
  } finally {
    if ((await textOf(path)) === record) await rm(path)
  }
}

/**
 * Runs the operation as the only writer of the repository and all its worktrees; it gets the top level of `root`.
 * Writers of this process wait for each other, so an operation must never call this again. One of another process
 * is not waited for: the call is refused.
 */
export async function withGitWrite<T>(root: string, operation: (repo: string) => Promise<T>): Promise<T> {
  // One look-up after the other, so that writes run in the order in which they were asked for.
  const { repo, common } = await lookups.run(root, async () => {
    const repo = await topLevelOf(root)
    const common = await commonDirOf(repo)
    await requireOwnRepository(root, repo, common)
    return { repo, common }
  })
  return writes.run(pathKey(common), () => underLock(join(common, 'yelto-write.lock'), () => operation(repo)))
}
