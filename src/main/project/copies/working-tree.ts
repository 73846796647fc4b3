import { lstat } from 'node:fs/promises'
import { gitLineOrEmpty, gitList, runGitWithHooks } from '#main/base/git'

/** Reaches nobody. */
const FALLBACK_IDENTITY = { 'user.name': 'YeltoCode', 'user.email': 'yeltocode@localhost.invalid' }
/** A copy's paths are longer than those of the main folder, and may pass the limit of Windows. */
export const LONG_PATHS = ['-c', 'core.longpaths=true']

export const entryAt = (path: string) => lstat(path).catch(() => undefined)

/** Every path that differs from the last commit, with git's two letters for it. A folder ends with a slash. */
export async function looseEntries(dir: string, ...options: string[]) {
  const records = await gitList(dir, [
    'status',
    '--porcelain',
    '-z',
    '--untracked-files=all',
    '--no-renames',
    ...options,
  ])
  return records.map((record) => ({ letters: record.slice(0, 2), path: record.slice(3) }))
}

/** A folder is named only when a rule ignores it as a whole, not when it happens to hold nothing but ignored files. */
export async function ignoredPaths(dir: string): Promise<string[]> {
  const entries = await looseEntries(dir, '--ignored=matching', '--ignore-submodules=all')
  return entries.filter(({ letters }) => letters === '!!').map(({ path }) => path.replace(/\/$/, ''))
}

export const conflictedFiles = (dir: string): Promise<string[]> =>
  gitList(dir, ['diff', '--name-only', '-z', '--diff-filter=U']).catch(() => [])

/** Runs a command that makes a commit, also where the user has told git no name. */
export async function runAsAuthor(dir: string, args: readonly string[]): Promise<void> {
  const identity = await Promise.all(
    Object.entries(FALLBACK_IDENTITY).map(async ([key, fallback]) =>
      (await gitLineOrEmpty(dir, ['config', key])).trim() ? [] : ['-c', `${key}=${fallback}`],
    ),
  )
  await runGitWithHooks(dir, [...identity.flat(), ...args])
}
