import { cp, lstat, mkdir, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { looseEntries } from '#main/base/git'
import { PRIVATE_FOLDER } from '#shared/platform'

export const entryAt = (path: string) => lstat(path).catch(() => undefined)

/** Between two disks the original stays. */
export async function moveEntry(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true, mode: PRIVATE_FOLDER })
  await rename(from, to).catch(() => cp(from, to, { recursive: true, verbatimSymlinks: true }))
}

/** A folder is named only when a rule ignores it as a whole, not when it happens to hold nothing but ignored files. */
export async function ignoredPaths(dir: string): Promise<string[]> {
  const entries = await looseEntries(dir, '--ignored=matching', '--ignore-submodules=all')
  return entries.filter(({ letters }) => letters === '!!').map(({ path }) => path.replace(/\/$/, ''))
}
