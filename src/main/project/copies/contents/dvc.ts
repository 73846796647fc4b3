// DVC knows an experiment in all copies of a project, but its data and models lie in a cache, which each copy would have for
// itself: they would go with the copy, and each new one would download everything anew.
import { existsSync } from 'node:fs'
import { mkdir, symlink, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ignoredAmong } from '#main/base/git'
import type { PaneCopy } from '../pane-copy.ts'
import { entryAt } from '../working-tree.ts'

/** Where the user hasn't told DVC another one, which all copies have anyway. */
export const CACHE_OF_DVC = '.dvc/cache'

/** Never rejects: DVC then makes the copy a cache of its own. One that the copy has already stays. */
export async function shareCacheOfDvc({ repo, copy, links }: PaneCopy): Promise<void> {
  const [cache, link] = [join(repo, CACHE_OF_DVC), join(copy, CACHE_OF_DVC)]
  try {
    const homes = await Promise.all([cache, link].map((place) => entryAt(dirname(place))))
    if (!homes.every((home) => home?.isDirectory())) return
    // A rule with a slash at its end matches no link.
    if (!(await ignoredAmong(copy, [CACHE_OF_DVC])).has(CACHE_OF_DVC)) return
    // Without data yet, or emptied by the user: what an agent fetches or trains first would be in its copy alone.
    await mkdir(cache, { recursive: true })
    const present = await entryAt(link)
    // Into the folder where the project was before.
    const isBroken = present !== undefined && !existsSync(link)
    if (isBroken) await unlink(link)
    if (!present || isBroken) await symlink(cache, link, 'junction')
    else if (!present.isSymbolicLink()) return
    if (!links.includes(link)) links.push(link)
  } catch (error) {
    console.warn(`[parallel] кэш DVC у копии ${copy} свой:`, error)
  }
}
