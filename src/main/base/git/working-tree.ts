import { constants, type Stats } from 'node:fs'
import { access, lstat, mkdtemp, readdir, rm, statfs } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileDigest, isThere } from '#shared/platform'
import { runGitWithoutHooks } from './hooks.ts'
import { plainFilesIn } from './index-file.ts'
import { settingsInForce } from './own-settings.ts'
import { Answers, stateOf } from './place.ts'
import { type GitOptions, lacksAuthor } from './process.ts'
import { commonDirOf, gitDirOf, prefixOf, topLevelOf } from './repository.ts'
import { rewrittenIn } from './rewritten.ts'
import { gitFailure, gitList, runGit, runGitOnPaths } from './runner.ts'

/** Reaches nobody. */
const FALLBACK_IDENTITY = { 'user.name': 'YeltoCode', 'user.email': 'yeltocode@localhost.invalid' }
/** For commands that write files. Where the user has turned this on, git throws away what is loose in submodules too. */
export const SAFE_WRITE = ['-c', 'submodule.recurse=false'] as const

const STATUS = ['status', '--porcelain', '-z', '--untracked-files=all', '--no-renames']
/** By the rest of what it notes of a file, git would take each copied one for changed, and read it whole. */
const BY_TIME_AND_SIZE = ['-c', 'core.trustctime=false', '-c', 'core.checkStat=minimal']

async function entriesBy(dir: string, status: readonly string[]) {
  const records = await gitList(dir, status)
  return records.map((record) => ({ letters: record.slice(0, 2), path: record.slice(3) }))
}

/** Every path that differs from the last commit, with git's two letters for it. A folder ends with a slash. */
export const looseEntries = (dir: string, ...options: string[]) => entriesBy(dir, [...STATUS, ...options])

/** All files that git tracks in a working tree. */
export const filesOf = async (repo: string): Promise<string[]> =>
  (await plainFilesIn(await gitDirOf(repo), 'all')) ?? gitList(repo, ['ls-files', '-z'])

/** By their paths those of the files for which `.gitattributes` gives the attribute a value, with that. */
export async function valuesOf(
  attribute: 'filter' | 'working-tree-encoding',
  dir: string,
  paths: readonly string[],
): Promise<Map<string, string>> {
  if (paths.length === 0) return new Map()
  const fields = await gitList(dir, ['check-attr', '-z', '--stdin', attribute], { input: paths.join('\0') })
  const values = new Map<string, string>()
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [path, , value] = fields.slice(at, at + 3) as [string, string, string]
    if (!['unspecified', 'unset', 'set'].includes(value)) values.set(path, value)
  }
  return values
}

/** By their paths those of the files that git stores by way of a filter, with its name. */
export const filtersOf = (dir: string, paths: readonly string[]): Promise<Map<string, string>> =>
  valuesOf('filter', dir, paths)

/** Files in which git was told to overlook edits. */
export async function overlookedIn(repo: string): Promise<string[]> {
  const known = await plainFilesIn(await gitDirOf(repo), 'overlooked')
  if (known) return known
  const records = await gitList(repo, ['ls-files', '-v', '-z'])
  // Small letters come from `--assume-unchanged`, the S from `--skip-worktree` or a sparse checkout.
  return records.filter((record) => /^[a-zS] /.test(record)).map((record) => record.slice(2))
}

/** Which of these files and folders git tracks, and what in them. All paths are as seen from `dir`. */
export async function trackedIn(dir: string, paths: readonly string[]): Promise<string[]> {
  const prefix = await prefixOf(dir)
  // A Mac's disk may have a letter such as й in another form than the index, and only git takes both for the same.
  const isPlain = !/\P{ASCII}/u.test([prefix, ...paths].join(''))
  const all = isPlain && (await plainFilesIn(await gitDirOf(dir), 'all'))
  if (!all) return gitList(dir, ['ls-files', '-z', '--', ...paths])
  const below = prefix && `${prefix}/`
  const seen = all.flatMap((path) => (path.startsWith(below) ? path.slice(below.length) : []))
  return seen.filter((path) => paths.some((asked) => path === asked || path.startsWith(`${asked}/`)))
}

const conflicts = new Answers<string[]>()

/** The files of a merge that nobody has resolved yet, as the index has them. */
export async function conflictsIn(dir: string): Promise<string[]> {
  const gitDir = await gitDirOf(dir)
  const index = join(gitDir, 'index')
  const find = async () => {
    const state = await stateOf([index])
    const known = await plainFilesIn(gitDir, 'in conflict')
    const listed = async () => gitList(await topLevelOf(dir), ['ls-files', '--unmerged', '-z'])
    const names = known ?? (await listed()).map((record) => record.slice(record.indexOf('\t') + 1))
    // There are up to three versions of each.
    return { value: [...new Set(names)], files: [index], state }
  }
  return (await conflicts.get(index, find)) ?? []
}

/** For the time after a step has failed, whose own error counts. */
export const conflictedFiles = (dir: string): Promise<string[]> => conflictsIn(dir).catch(() => [])

/**
 * Those of the paths in whose place a folder stands by now. That of a submodule, which may never have been filled, is what git
 * knows there.
 */
export async function replacedByFolders(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const are = paths.map(async (path) => {
    const entry = await lstat(join(dir, path)).catch(() => undefined)
    return entry?.isDirectory() === true && !(await isThere(join(dir, path, '.git')))
  })
  const found = await Promise.all(are)
  const folders = new Set(paths.filter((_, at) => found[at]))
  const known = folders.size > 0 ? await gitList(dir, ['ls-files', '--stage', '-z', '--', ...folders]) : []
  for (const entry of known) if (entry.startsWith('160000 ')) folders.delete(entry.slice(entry.indexOf('\t') + 1))
  return folders
}

/**
 * Those of the paths that lie behind a link, wherever that leads. Git knows no such file, and such a path ends it at once, whatever
 * else it was asked.
 */
export async function behindLinks(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const known = new Map<string, Promise<boolean>>([['', Promise.resolve(false)]])
  const isBehind = (path: string): Promise<boolean> => {
    const folder = path.slice(0, Math.max(path.lastIndexOf('/'), 0))
    const found =
      known.get(folder) ??
      lstat(join(dir, folder)).then(
        (entry) => entry.isSymbolicLink() || isBehind(folder),
        () => isBehind(folder),
      )
    known.set(folder, found)
    return found
  }
  const are = await Promise.all(paths.map(isBehind))
  return new Set(paths.filter((_, at) => are[at]))
}

export const isBehindLink = async (dir: string, path: string): Promise<boolean> =>
  (await behindLinks(dir, [path])).has(path)

/** Far more than the folders take that git makes for new contents. A disk may also run out of places for files. */
const ROOMY_BYTES = 2 ** 30
const ROOMY_FILES = 1000
/** One by one these are saved as quickly as it takes to look whether a batch would do. */
const FEW_FILES = 10

/**
 * Options for git that is to save so many files: in a batch they cost hardly more than one. But what it can't save of a batch git
 * puts into the index all the same, and no commit works from then on, until that is reset. So there is none where "sudo git
 * pull" has left folders of root among those of the contents, nor on an almost full disk, which has no room for new ones.
 */
export async function batchIn(dir: string, files: number): Promise<readonly string[]> {
  if (files <= FEW_FILES) return []
  const objects = join(await commonDirOf(dir), 'objects')
  try {
    const folders = (await readdir(objects)).filter((name) => name.length === 2)
    await Promise.all(folders.map((name) => access(join(objects, name), constants.W_OK)))
    const { bavail, bsize, files: places, ffree } = await statfs(objects)
    // Some systems count no places.
    const isFull = bavail * bsize < ROOMY_BYTES || (places > 0 && ffree < ROOMY_FILES)
    return isFull ? [] : ['-c', 'core.fsyncMethod=batch']
  } catch {
    return []
  }
}

/** Takes the files into the index as they are now, also a new one outside of a sparse checkout. */
export async function addToIndex(dir: string, paths: readonly string[]): Promise<void> {
  // Git would take all that is in the folder along, and refuses what lies behind a link.
  const gone = new Set([...(await replacedByFolders(dir, paths)), ...(await behindLinks(dir, paths))])
  const remove = ['update-index', '--force-remove', '-z', '--stdin']
  if (gone.size > 0) await runGit(dir, remove, { input: [...gone].join('\0') })
  const files = paths.filter((path) => !gone.has(path))
  if (files.length === 0) return
  const batch = await batchIn(dir, files.length)
  const add = async (...how: string[]) => {
    try {
      await runGitOnPaths(dir, [...SAFE_WRITE, ...batch, 'add', '-A', ...how], files, { long: true })
    } catch (error) {
      const said = gitFailure(error)
      // Git has taken them all, and only complains that a tracked one lies in an ignored folder.
      if (!/^The following paths are ignored/m.test(said) || /^fatal:|sparse-checkout/m.test(said)) throw error
    }
  }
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
  const settings = await settingsInForce(dir)
  const identity = Object.entries(FALLBACK_IDENTITY).flatMap(([key, fallback]) =>
    settings.get(key)?.trim() ? [] : ['-c', `${key}=${fallback}`],
  )
  return { identity, isSigned: /^(?:true|yes|on|1|)$/i.test(settings.get('commit.gpgsign')?.trim() ?? 'false') }
}

/** Whether commits here get the user's name, which he may also keep in environment variables. */
export const knowsAuthor = (dir: string): Promise<boolean> =>
  runGit(dir, ['-c', 'user.useConfigOnly=true', 'var', 'GIT_AUTHOR_IDENT']).then(
    () => true,
    (error) => !lacksAuthor(error),
  )

/** They judge or ask for a message, and this one is the application's own. */
const MESSAGE_HOOKS = ['prepare-commit-msg', 'commit-msg']

/**
 * Runs a command with which the application makes a commit of its own, also where the user has told git no name. Answers
 * its output.
 */
export const runAsAuthor = async (dir: string, args: readonly string[], options?: GitOptions): Promise<string> =>
  runGitWithoutHooks(dir, MESSAGE_HOOKS, [...(await authorIn(dir)).identity, ...args], options)

const isProgram = ({ mode }: Stats) => (mode & 0o100) !== 0

/**
 * To write larger ones out takes a while, and gigabytes where git-lfs has them. Among those only pictures and the like stand in
 * another form than their attributes ask for: they are from before git-lfs, and stored just as they are.
 */
const MOST_WRITTEN_BYTES = 128 * 1024

/** Git reads some lists of paths by lines, and takes one that begins with a quote for quoted. */
export const fitsOnLine = (path: string): boolean => !/^"|[\r\n]/.test(path)

/** Those of the files, given with their sizes, that git has stored byte for byte. */
async function storedAsTheyAre(dir: string, sizes: ReadonlyMap<string, number>): Promise<string[]> {
  if (sizes.size === 0) return []
  const fields = await gitList(dir, ['diff-files', '-z', '--ignore-submodules=all'])
  const ids = new Map<string, string>()
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [before = '', after, id = ''] = fields[at]!.slice(1).split(' ')
    const path = fields[at + 1]!
    if (before === after && sizes.has(path) && fitsOnLine(path)) ids.set(path, id)
  }
  const ask = async (args: readonly string[], questions: readonly string[]) =>
    (await runGit(dir, args, { input: questions.map((line) => `${line}\n`).join(''), long: true })).split('\n')
  const stored = await ask(['cat-file', '--batch-check=%(objectsize)'], [...ids.values()])
  const alike = [...ids.keys()].filter((path, at) => Number(stored[at]) === sizes.get(path))
  const found = await ask(['hash-object', '--no-filters', '--stdin-paths'], alike)
  return alike.filter((path, at) => found[at] === ids.get(path))
}

/** Those of the files whose bytes are just what git itself writes at a checkout. */
async function writtenByGit(dir: string, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return []
  const fresh = await mkdtemp(join(tmpdir(), 'yelto-checkout-'))
  try {
    const checkout = ['checkout-index', '-q', '-z', '--stdin', `--prefix=${fresh}/`]
    await runGit(dir, [...SAFE_WRITE, ...checkout], { input: paths.join('\0'), long: true })
    const same: string[] = []
    for (const path of paths) {
      const [own, other] = await Promise.all([dir, fresh].map((root) => lstat(join(root, path)).catch(() => undefined)))
      const isSameKind =
        own?.isFile() && other?.isFile() && own.size === other.size && isProgram(own) === isProgram(other)
      if (isSameKind && (await fileDigest(join(dir, path))) === (await fileDigest(join(fresh, path)))) same.push(path)
    }
    return same
  } finally {
    await rm(fresh, { recursive: true, force: true })
  }
}

/**
 * Those of the loose entries that nobody has made. Git also lists files that were committed in another form than their
 * attributes ask for, such as pictures from before git-lfs: those are changed in every fresh checkout.
 */
export async function untouchedIn(
  dir: string,
  entries: Awaited<ReturnType<typeof looseEntries>>,
): Promise<ReadonlySet<string>> {
  const small: string[] = []
  const large = new Map<string, number>()
  for (const { letters, path } of entries) {
    const entry = letters === ' M' ? await lstat(join(dir, path)).catch(() => undefined) : undefined
    if (entry && entry.size > MOST_WRITTEN_BYTES) large.set(path, entry.size)
    else if (entry) small.push(path)
  }
  const steps = [storedAsTheyAre(dir, large), writtenByGit(dir, small), rewrittenIn(dir, [...large.keys(), ...small])]
  // Where a filter fails nothing is certain, and every file counts.
  const found = steps.map((paths) => paths.catch((): string[] => []))
  return new Set((await Promise.all(found)).flat())
}

async function withoutUntouched(dir: string, entries: Awaited<ReturnType<typeof looseEntries>>) {
  const untouched = await untouchedIn(dir, entries)
  return entries.filter(({ path }) => !untouched.has(path))
}

/** The loose entries that somebody has made. */
export const changedEntries = async (dir: string, ...options: string[]) =>
  withoutUntouched(dir, await looseEntries(dir, ...options))

/** The same in a repository whose folder was copied as a whole, with the times of its files. */
export const changedInCopied = async (dir: string) =>
  withoutUntouched(dir, await entriesBy(dir, [...BY_TIME_AND_SIZE, ...STATUS]))

/** Writes those of the files that are missing, as the index has them. Fails for the others. */
export const writeMissing = (dir: string, paths: readonly string[]): Promise<string> =>
  runGit(dir, [...SAFE_WRITE, 'checkout-index', '-q', '-z', '--stdin'], { input: paths.join('\0'), long: true })
