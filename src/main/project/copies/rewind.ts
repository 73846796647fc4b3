// Some agent programs have an undoing of their own, which puts the files of a turn back to what they were at its prompt. The copy
// follows the project right after that moment: the files then come back without what the user and other panes have committed
// since, and the next release would take that out of his branch.
import { join } from 'node:path'
import { differences } from '#main/base/git'
import { contentOf } from './filters.ts'
import type { PaneCopy } from './pane-copy.ts'
import { contentAt, entryAt, replaceContent } from './working-tree.ts'

/** Seldom anybody goes back further, and with each prompt git is asked once for each of them. */
const MOST_PLACES = 5

/** The copy has followed the project from one commit to another. */
export function noteFollowed(paneCopy: PaneCopy, from: string, to: string): void {
  const { followed = [] } = paneCopy
  // With work of its own in between, that would count as the project's.
  const before = followed.at(-1) === from ? followed.slice(-MOST_PLACES) : [from]
  paneCopy.followed = [...before, to]
}

/**
 * Gives files what the project had brought them, where they have come back just as they were before. `restsSince`: by then the
 * agent's last turn had ended. What it has put back itself, as the user may have asked, stays.
 */
export async function bringAfterRewind({ copy, followed = [] }: PaneCopy, restsSince: number): Promise<void> {
  const [stands, ...earlier] = followed.toReversed()
  if (!stands) return
  for (const place of earlier) {
    const changed = [...(await differences(copy, place, stands))]
    const entries = await Promise.all(changed.map(([path]) => entryAt(join(copy, path))))
    for (const [at, [path, [before, after]]] of changed.entries()) {
      // Its other time may be that of the backup.
      const isPutBack = (entries[at]?.ctimeMs ?? 0) > restsSince
      if (!isPutBack || !before.startsWith('100') || (after && !after.startsWith('100'))) continue
      const own = await contentAt(join(copy, path))
      const former = await contentOf(copy, path, before)
      if (!own || !former?.bytes.equals(own.bytes)) continue
      await replaceContent(copy, path, own, await contentOf(copy, path, after))
    }
  }
}
