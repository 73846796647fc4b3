import { join } from 'node:path'
import { BESIDE_DATABASE, type Differences, databaseOf, gitList, isOfDatabase } from '#main/base/git'
import { entryAt } from './working-tree.ts'

/**
 * Of the files that come to the main folder those of databases in which something has been written there since the last
 * commit: whatever an agent has tried with its own, these are the user's records. `changed`: the files that differ from that
 * commit.
 */
export async function ownRecordsAmong(
  repo: string,
  coming: Differences,
  changed: ReadonlySet<string>,
): Promise<Set<string>> {
  async function hasOwn(database: string): Promise<boolean> {
    if (!(await isOfDatabase(repo, database))) return false
    const parts = [database, ...BESIDE_DATABASE.map((part) => database + part)]
    if (parts.some((part) => changed.has(part))) return true
    const tracked = await gitList(repo, ['ls-files', '-z', '--', ...parts])
    const entries = await Promise.all(parts.map((part) => entryAt(join(repo, part))))
    return parts.some((part, at) => entries[at] && !tracked.includes(part))
  }
  const databases = new Set<string>()
  for (const database of new Set([...coming.keys()].map(databaseOf))) {
    if (await hasOwn(database)) databases.add(database)
  }
  return new Set([...coming.keys()].filter((path) => databases.has(databaseOf(path))))
}
