import { join } from 'node:path'
import { changedEntries, commitsOnlyIn, isSameIn, repositoriesIn } from '#main/base/git'
import { isThere } from '#shared/platform'
import { broughtInto } from './contents/brought.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt } from './working-tree.ts'

/**
 * Work in the repositories that lie in the project and are ignored there: the copy was given them whole, and no release takes it
 * along. What the user had changed there himself is none.
 */
export async function workInside({ repo, copy }: PaneCopy): Promise<{ files: number; commits: number }> {
  const { trees } = await broughtInto(copy)
  const work = { files: 0, commits: 0 }
  for (const path of await repositoriesIn(copy)) {
    const tree = trees.find((tree) => `${path}/`.startsWith(`${tree.path}/`))
    if (!tree) continue
    const [own, main] = [join(copy, path), join(repo, path)]
    work.commits += await commitsOnlyIn(own, main)
    for (const { path: file } of await changedEntries(own)) {
      const entry = await entryAt(join(own, file))
      const isChanged = entry
        ? Math.floor(entry.ctimeMs) > tree.at && !(await isSameIn(main, own, file))
        : await isThere(join(main, file))
      if (isChanged) work.files++
    }
  }
  return work
}
