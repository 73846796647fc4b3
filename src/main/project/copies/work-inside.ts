import { join } from 'node:path'
import { changedInCopied, commitsOnlyIn, isSameIn, repositoriesIn } from '#main/base/git'
import { isThere } from '#shared/platform'
import { broughtInto } from './contents/brought.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt } from './working-tree.ts'

interface WorkInside {
  /** of the repository */
  path: string
  files: number
  commits: number
}

/**
 * Work in the repositories that lie in the project and are ignored there: the copy was given them whole, and no release takes it
 * along. What the user had changed there himself is none.
 */
export async function workInside({ repo, copy }: PaneCopy): Promise<WorkInside[]> {
  const { trees } = await broughtInto(copy)
  const found: WorkInside[] = []
  for (const path of await repositoriesIn(copy)) {
    const tree = trees.find((tree) => `${path}/`.startsWith(`${tree.path}/`))
    if (!tree) continue
    const [own, main] = [join(copy, path), join(repo, path)]
    const work = { path, files: 0, commits: await commitsOnlyIn(own, main) }
    for (const { path: file } of await changedInCopied(own)) {
      const entry = await entryAt(join(own, file))
      const isChanged = entry
        ? Math.floor(entry.ctimeMs) > tree.at && !(await isSameIn(main, own, file))
        : await isThere(join(main, file))
      if (isChanged) work.files++
    }
    found.push(work)
  }
  return found
}
