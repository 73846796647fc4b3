// DVC knows an experiment in all copies of a project, but its data and models lie in a cache, which each copy would have for
// itself: they would go with the copy, and each new one would download everything anew.
import { existsSync } from 'node:fs'
import { mkdir, realpath, symlink, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { CACHE_OF_DVC, ignoredAmong } from '#main/base/git'
import type { PaneCopy } from '../pane-copy.ts'
import { entryAt } from '../working-tree.ts'
import type { Places } from './tree-calls.ts'

export const sharesCacheOfDvc = async (copy: string): Promise<boolean> =>
  (await entryAt(join(copy, CACHE_OF_DVC)))?.isSymbolicLink() === true

/** Never rejects: DVC then makes the copy a cache of its own. One that the copy has already stays. */
export async function shareCacheOfDvc({
  repo,
  copy,
  links = [],
}: Places & Partial<Pick<PaneCopy, 'links'>>): Promise<void> {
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
    if (!present || isBroken) await symlink(await realpath(cache), link, 'junction')
    else if (!present.isSymbolicLink()) return
    if (!links.includes(link)) links.push(link)
  } catch (error) {
    console.warn(`[parallel] кэш DVC у копии ${copy} свой:`, error)
  }
}
