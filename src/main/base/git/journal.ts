import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { readOptional } from '#main/base/platform'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { pathKey, sha256, writeJsonAtomic } from '#shared/platform'

/**
 * The entries that a feature keeps for one working tree, in a file named after it. A damaged file stops everything, so
 * that nothing is written over it.
 */
export async function openJournal<Entry>(folder: string, repo: string, list: string, damaged: string) {
  const root = await realpath(repo)
  const name = sha256(pathKey(root))
  const file = join(folder, `${name}.json`)
  const text = await readOptional(file)
  const stored = text === undefined ? { version: 1, root, [list]: [] } : objectOrEmpty(parsedOrNothing(text))
  const entries = stored[list]
  if (stored.version !== 1 || pathKey(String(stored.root)) !== pathKey(root) || !Array.isArray(entries))
    throw new Error(damaged)
  return {
    /** Names the working tree, for files that belong to its entries. */
    name,
    entries: entries as Entry[],
    save: (kept: readonly Entry[]) => writeJsonAtomic(file, { version: 1, root, [list]: kept }),
  }
}
