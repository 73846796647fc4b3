import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { commonDirOf } from '#main/base/git'

const OWN_REFERENCES = ['refs/yelto', 'refs/heads/yelto']

/**
 * Where iCloud keeps the project, it may put a "pane-1 2" beside a reference that git writes anew. Beside such a file git neither
 * fetches nor pulls, and itself it never makes one: no reference has a blank in its name.
 */
export async function removeDoubledReferences(repo: string): Promise<void> {
  const common = await commonDirOf(repo)
  for (const folder of OWN_REFERENCES.map((name) => join(common, name))) {
    const names = await readdir(folder, { recursive: true }).catch(() => []) // there may be none yet
    for (const name of names.filter((name) => name.includes(' '))) {
      const file = join(folder, name)
      const commit = await readFile(file, 'utf8').catch(() => undefined)
      if (commit === undefined) continue // a folder
      await rm(file)
      console.warn(`[parallel] удалён двойник ссылки git ${file}, коммит ${commit.trim()}`)
    }
  }
}
