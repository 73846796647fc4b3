// Each turn of an agent may store another version of a large file that the user's own programs go on changing, such as a
// database or a notebook. Git packs by the number of its files: hundreds of such versions would fill the disk first.

import { lstat, readdir, statfs } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { commonDirOf, runGit, topLevelOrNone } from '#main/base/git'
import { requireDisk } from '#shared/platform'
import { LARGE_BYTES } from './changed-tree.ts'

const MB = 1024 * 1024
/** Below that it isn't worth the work. */
const MOST_BYTES = 128 * MB
/** Takes git a minute. What it has begun when its time runs out would stay on the disk. */
const BYTES_AT_ONCE = 2048 * MB
/** Of larger files git would need several at once in memory to find what differs. Packed, they would take as much as before. */
const LARGEST_MB = 100
/** On one core, and with little memory. */
const GENTLY = ['-c', 'pack.threads=1', '-c', 'pack.windowMemory=256m', '-c', `core.bigFileThreshold=${LARGEST_MB}m`]

interface Version {
  id: string
  size: number
}

/** Git keeps each object that it hasn't packed yet in a file of its own, named after it. */
const UNPACKED = /^[\da-f]{40,}$/

async function largeIn(objects: string): Promise<Version[]> {
  const large: Version[] = []
  // Without the types Node.js asks for each file's by itself, and holds up the process: on a slow disk, for long.
  for (const { name, parentPath } of await readdir(objects, { recursive: true, withFileTypes: true })) {
    const id = basename(parentPath) + name
    if (!UNPACKED.test(id)) continue
    const size = (await lstat(join(parentPath, name)).catch(() => undefined))?.size ?? 0
    if (size > LARGE_BYTES && size < LARGEST_MB * MB) large.push({ id, size })
  }
  return large
}

/** Together the versions of a file take little more than one of them. None is removed: that is up to git. */
export async function packLargeVersions(root: string): Promise<void> {
  await requireDisk(root)
  const repo = await topLevelOrNone(root)
  if (!repo) return
  const objects = join(await commonDirOf(repo), 'objects')
  const large = await largeIn(objects)
  if (large.reduce((sum, { size }) => sum + size, 0) < MOST_BYTES) return
  while (large.length > 0) {
    // Where the disk gets full meanwhile, git leaves it so.
    const { bavail, bsize } = await statfs(objects)
    const most = Math.min(BYTES_AT_ONCE, (bavail * bsize) / 2)
    if (most < MOST_BYTES) return
    const ids: string[] = []
    for (let bytes = 0; large.length > 0 && bytes < most; ) {
      const { id, size } = large.pop()!
      ids.push(id)
      bytes += size
    }
    const input = `${ids.join('\n')}\n`
    await runGit(repo, [...GENTLY, 'pack-objects', '-q', join(objects, 'pack', 'pack')], { input, long: true })
    await runGit(repo, ['prune-packed', '-q'], { long: true })
  }
}
