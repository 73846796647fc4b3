// Some agent programs have an undoing of their own, which puts the files of a turn back to what they were at its prompt. The copy
// follows the project right after that moment: the files then come back without what the user and other panes have committed
// since, and the next release would take that out of his branch.
import { join } from 'node:path'
import { differences, isSameIn, looseEntries } from '#main/base/git'
import { contentOf } from './filters.ts'
import type { PaneCopy } from './pane-copy.ts'
import { contentAt, entryAt, replaceContent } from './working-tree.ts'

/** Seldom anybody goes back further. */
const MOST_PLACES = 5

/** The copy has followed the project from one commit to another. */
export function noteFollowed(paneCopy: PaneCopy, from: string, to: string): void {
  const { followed = [] } = paneCopy
  // With work of its own in between, that would count as the project's.
  const before = followed.at(-1) === from ? followed.slice(-MOST_PLACES) : [from]
  paneCopy.followed = [...before, to]
}

/**
 * Gives files what the project had brought them, where they have come back just as they were before, while the agent rested. What
 * it has put back itself, as the user may have asked, stays, and so does what somebody has put back by git.
 */
export async function bringAfterRewind(
  { repo, copy, followed = [] }: PaneCopy,
  [from, to]: readonly [from: number, to: number],
): Promise<void> {
  const [stands, ...earlier] = followed.toReversed()
  if (!stands) return
  const changes = await Promise.all(earlier.map((place) => differences(copy, place, stands)))
  const written = new Set<string>()
  for (const path of new Set(changes.flatMap((changed) => [...changed.keys()]))) {
    // Its other time may be that of the backup.
    const at = Math.floor((await entryAt(join(copy, path)))?.ctimeMs ?? 0)
    if (at > from && at <= to) written.add(path)
  }
  if (written.size === 0) return
  // What git itself checks out is in its index too.
  const loose = (await looseEntries(copy)).filter(({ letters, path }) => !letters.endsWith(' ') && written.has(path))
  for (const changed of changes) {
    for (const { path } of loose) {
      const [before = '', after = ''] = changed.get(path) ?? []
      if (!before.startsWith('100') || (after && !after.startsWith('100'))) continue
      // Such as a server that the user has removed meanwhile, from the project and its copies.
      if (await isSameIn(repo, copy, path)) continue
      const own = await contentAt(join(copy, path))
      const former = await contentOf(copy, path, before)
      if (!own || !former?.bytes.equals(own.bytes)) continue
      await replaceContent(copy, path, own, await contentOf(copy, path, after))
    }
  }
}
