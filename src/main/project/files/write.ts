import { renameSync, type Stats, statSync } from 'node:fs'
import { type FileHandle, mkdir, open, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { assertPlainPath, realpathDeepest } from '#main/base/path-guards'
import { serialQueue, serialQueues, withDeadline } from '#shared/base'
import { fileFailure, pathKey, retry } from '#shared/platform'
import type { FsWriteResult } from '#shared/project/files'
import { tempBeside } from './names.ts'
import { NOT_A_FILE, requireWritable } from './read.ts'

/** Virus scanners and indexers hold a file for a moment. */
const MOVING = { codes: ['EPERM', 'EBUSY', 'EACCES'], waitsMs: [60, 120, 180, 240] }
const PERMISSIONS = 0o7777

class Conflict extends Error {}

const factsIfThere = (path: string): Promise<Stats | undefined> =>
  stat(path).catch((error) => (error.code === 'ENOENT' ? undefined : Promise.reject(error)))

function expectVersion(facts: Stats | undefined, expectedMtime: number | undefined): void {
  if (expectedMtime !== undefined && facts?.mtimeMs !== expectedMtime) throw new Conflict('файл изменён снаружи')
}

/** A project's files may belong to a group of people. Some file systems know neither owners nor permissions. */
async function takeOver(file: FileHandle, { uid, gid, mode }: Stats): Promise<void> {
  const own = await file.stat()
  if (own.uid !== uid || own.gid !== gid) {
    // Only the administrator gives files away; a group that the user is in may be set by anyone.
    await file.chown(uid, gid).catch(() => file.chown(own.uid, gid).catch(() => {}))
  }
  await file.chmod(mode & PERMISSIONS).catch(() => {})
}

/** Answers the time of this very text: asked of the file after the move, it might be that of an agent's next change. */
async function fill(file: FileHandle, text: string, replaced: Stats | undefined): Promise<number> {
  try {
    await file.writeFile(text)
    if (replaced) await takeOver(file, replaced)
    // A full disk may be reported as late as this.
    await file.sync()
    return (await file.stat()).mtimeMs
  } finally {
    await file.close()
  }
}

/** The file is touched only by the last step, which replaces it whole. */
async function writeFile(path: string, text: string, expectedMtime: number | undefined): Promise<number> {
  const replaced = await factsIfThere(path)
  if (!replaced && expectedMtime !== undefined) throw new Conflict('файл удалён снаружи')
  expectVersion(replaced, expectedMtime)
  if (replaced && !replaced.isFile()) throw new Error(NOT_A_FILE)
  if (replaced) await requireWritable(path, replaced.mode)
  await mkdir(dirname(path), { recursive: true })
  const temp = tempBeside(path)
  // Made anew or not at all: a link that waits under this name is not followed.
  const file = await open(temp, 'wx', replaced && replaced.mode & PERMISSIONS)
  try {
    const mtime = await fill(file, text, replaced)
    await retry(MOVING, async () => {
      // Without a turn between the two: what an agent writes there would be lost. The folder has just taken a whole text.
      expectVersion(statSync(path, { throwIfNoEntry: false }), expectedMtime)
      renameSync(temp, path)
    })
    return mtime
  } catch (error) {
    // The failed step is what the caller must hear of.
    await rm(temp, { force: true }).catch(() => {})
    throw error
  }
}

/** Finding where a path leads takes a moment, in which writes must not overtake each other. */
const arrivals = serialQueue()
/** Other files wait no longer for one whose disk may be away. */
const ARRIVAL_MS = 1000
const writes = serialQueues()

/** Replaces a file's text; a link stays and its target changes. With `expectedMtime`, only over that version. */
export async function fsWrite(path: string, text: string, expectedMtime?: number): Promise<FsWriteResult> {
  const plain = assertPlainPath(path)
  const found = realpathDeepest(plain)
  const inTime = withDeadline(found, ARRIVAL_MS, () => undefined)
  const real = (await arrivals.run(() => inTime)) ?? (await found)
  try {
    return { ok: true, mtime: await writes.run(pathKey(real), () => writeFile(real, text, expectedMtime)) }
  } catch (error) {
    return { ok: false, error: fileFailure(error), ...(error instanceof Conflict && { conflict: true }) }
  }
}
