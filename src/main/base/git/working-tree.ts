import type { Stats } from 'node:fs'
import { lstat, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileDigest } from '#shared/platform'
import { runGitWithoutHooks } from './hooks.ts'
import type { GitOptions } from './process.ts'
import { gitFailure, gitList, runGit, runGitOnPaths } from './runner.ts'

/** Reaches nobody. */
const FALLBACK_IDENTITY = { 'user.name': 'YeltoCode', 'user.email': 'yeltocode@localhost.invalid' }
/**
 * For commands that write files. Windows' git refuses paths of more than 260 characters without the first, and a copy's are
 * longer than the main folder's. Where the user has turned on the second, git throws away what is loose in submodules too.
 */
export const SAFE_WRITE = ['-c', 'core.longpaths=true', '-c', 'submodule.recurse=false'] as const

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

export const conflictedFiles = (dir: string): Promise<string[]> =>
  gitList(dir, ['diff', '--name-only', '-z', '--diff-filter=U']).catch(() => [])

/** Takes the files into the index as they are now, also a new one outside of a sparse checkout. */
export async function addToIndex(dir: string, paths: readonly string[]): Promise<void> {
  const add = (...how: string[]) => runGitOnPaths(dir, [...SAFE_WRITE, 'add', '-A', ...how], paths, { long: true })
  await add().catch((error: unknown) => {
    // Older versions don't know the option, and don't refuse.
    if (!/sparse-checkout/.test(gitFailure(error))) throw error
    return add('--sparse')
  })
}

/**
 * `identity`: options of git for a commit, none where the user has told it his name. `isSigned`: he wants his commits signed.
 */
export async function authorIn(dir: string): Promise<{ identity: string[]; isSigned: boolean }> {
  const wanted = String.raw`^(user\.(name|email)|commit\.gpgsign)$`
  // Git fails when there is none of them.
  const listed = await gitList(dir, ['config', '-z', '--get-regexp', wanted]).catch(() => [])
  const settings = new Map(
    listed.map((setting) => [setting.split('\n', 1)[0], setting.replace(/^[^\n]*\n?/, '').trim()]),
  )
  const identity = Object.entries(FALLBACK_IDENTITY).flatMap(([key, fallback]) =>
    settings.get(key) ? [] : ['-c', `${key}=${fallback}`],
  )
  return { identity, isSigned: /^(?:true|yes|on|1|)$/i.test(settings.get('commit.gpgsign') ?? 'false') }
}

/** They judge or ask for a message, and this one is the application's own. */
const MESSAGE_HOOKS = ['prepare-commit-msg', 'commit-msg']

/**
 * Runs a command with which the application makes a commit of its own, also where the user has told git no name. Answers
 * its output.
 */
export const runAsAuthor = async (dir: string, args: readonly string[], options?: GitOptions): Promise<string> =>
  runGitWithoutHooks(dir, MESSAGE_HOOKS, [...(await authorIn(dir)).identity, ...args], options)

const isProgram = ({ mode }: Stats) => (mode & 0o100) !== 0

/** Those of the files whose bytes are just what git itself writes at a checkout. */
async function writtenByGit(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const fresh = await mkdtemp(join(tmpdir(), 'yelto-checkout-'))
  try {
    const checkout = ['checkout-index', '-q', '-z', '--stdin', `--prefix=${fresh}/`]
    await runGit(dir, [...SAFE_WRITE, ...checkout], { input: paths.join('\0'), long: true })
    const same = new Set<string>()
    for (const path of paths) {
      const [own, other] = await Promise.all([dir, fresh].map((root) => lstat(join(root, path)).catch(() => undefined)))
      const isSameKind =
        own?.isFile() && other?.isFile() && own.size === other.size && isProgram(own) === isProgram(other)
      if (isSameKind && (await fileDigest(join(dir, path))) === (await fileDigest(join(fresh, path)))) same.add(path)
    }
    return same
  } finally {
    await rm(fresh, { recursive: true, force: true })
  }
}

/**
 * The loose entries that somebody has made. Git also lists files that were committed in another form than their
 * attributes ask for, such as pictures from before git-lfs: those are changed in every fresh checkout.
 */
export async function changedEntries(dir: string, ...options: string[]) {
  const entries = await looseEntries(dir, ...options)
  const listed = entries.filter(({ letters }) => letters === ' M').map(({ path }) => path)
  // Where a filter fails nothing is certain, and every file counts.
  const untouched = listed.length > 0 ? await writtenByGit(dir, listed).catch(() => new Set<string>()) : new Set()
  return entries.filter(({ path }) => !untouched.has(path))
}
