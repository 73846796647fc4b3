// Steps of git that take a checkout to another commit. Git first looks whether somebody's edits are in the way. Then it
// writes file by file, the branch last: where it is cut off, as by a full disk, what it has written would pass for edits.

import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lstat, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileDigest } from '#shared/platform'
import { differences, type Version } from './commits.ts'
import { BESIDE_DATABASE, databaseOf } from './databases.ts'
import { GitError, inWords } from './process.ts'
import { branchOf, commonDirOf, gitDirOf, lastCommitOf } from './repository.ts'
import { gitList, runGit, runGitBytes } from './runner.ts'
import { looseEntries, SAFE_WRITE, untouchedIn, writeMissing } from './working-tree.ts'

/** What git says only once it has begun to write. After a refusal an edit that equals the coming file is the user's. */
const CUT_OFF = new RegExp(
  [
    '^(?:error|fatal): (?:unable to (?:create (?:file|symlink)|write (?:file|new index)|unlink old|stat just-written)',
    'cannot create directory at|could not write new index|.* write error|.*: smudge filter )',
  ].join('|'),
  'im',
)

const isCutOff = (error: unknown): boolean => error instanceof GitError && CUT_OFF.test(error.stderr)

/** Such as the user's loose edits. */
const looseFiles = (dir: string) => looseEntries(dir, '--untracked-files=no', '--ignore-submodules=all')

/** What stands there is the commit's file, as far as git has come with it. */
async function isPartOf(commit: string, version: Version, dir: string, path: string): Promise<boolean> {
  const entry = await lstat(join(dir, path)).catch(() => undefined)
  if (entry?.isSymbolicLink()) return version.startsWith('120000')
  if (!entry?.isFile()) return false
  const hash = createHash('sha256')
  let left = entry.size
  const onOutput = (piece: Buffer) => {
    hash.update(piece.subarray(0, left))
    left -= Math.min(left, piece.length)
  }
  await runGitBytes(dir, ['cat-file', '--filters', `${commit}:${path}`], { onOutput, long: true })
  return left === 0 && hash.digest('hex') === (await fileDigest(join(dir, path)))
}

async function takeBack(dir: string, commit: string): Promise<void> {
  const coming = await differences(dir, await lastCommitOf(dir), commit)
  const loose = new Map((await looseFiles(dir)).map(({ letters, path }) => [path, letters]))
  const remove = async (path: string) => {
    await rm(join(dir, path))
    if (coming.get(path)?.[0]) return
    // Git has made these too. The first one that holds anything else ends it.
    for (let at = dirname(path); at !== '.'; at = dirname(at)) await rmdir(join(dir, at))
  }
  // All of them first: then there is room again for what was there before. From the end, since `.gitattributes`, by which the
  // others are written, stands before them.
  for (const [path, [before, after]] of [...coming].reverse()) {
    const letters = loose.get(path)
    // What is in the index is somebody's own: git would have changed that last.
    const isLoose = before ? letters?.startsWith(' ') : letters === undefined
    // Whatever else stands there somebody has saved since, maybe just now.
    if (after && isLoose && (await isPartOf(commit, after, dir, path).catch(() => false)))
      await remove(path).catch(() => {})
  }
  const gone = (await looseFiles(dir)).filter(({ letters, path }) => letters === ' D' && coming.has(path))
  await writeMissing(
    dir,
    gone.map(({ path }) => path),
  )
}

/**
 * Runs a step of git that takes the folder to this commit or merges that. Where it is cut off, the files are as they
 * were before, but for what somebody has saved since.
 */
export async function wholly(dir: string, commit: string, step: () => Promise<unknown>): Promise<void> {
  try {
    await step()
  } catch (error) {
    if (isCutOff(error)) {
      await takeBack(dir, commit).catch((failure: unknown) =>
        console.warn(`[git] в ${dir} остались файлы шага, который git не закончил:`, failure),
      )
    }
    throw error
  }
}

/**
 * Rejects, as git would, while another git holds the folder's branch. A merge notices that last, and leaves its files in the
 * folder and the index.
 */
export async function requireUnlockedBranch(dir: string): Promise<void> {
  const branch = await branchOf(dir)
  const locks = [join(await gitDirOf(dir), 'HEAD.lock')]
  if (branch) locks.push(join(await commonDirOf(dir), 'refs', 'heads', `${branch}.lock`))
  const lock = locks.find((path) => existsSync(path))
  if (!lock) return
  const said = `fatal: Unable to create '${lock}': File exists.`
  throw new GitError(inWords(said), said)
}

async function removeFormerRecords(copy: string, stood: string): Promise<void> {
  const changed = [...(await differences(copy, stood, await lastCommitOf(copy))).keys()]
  const beside = changed.flatMap((path) => BESIDE_DATABASE.map((part) => path + part))
  const present = beside.filter((path) => databaseOf(path) !== path && existsSync(join(copy, path)))
  const tracked = present.length > 0 ? await gitList(copy, ['ls-files', '-z', '--', ...present]) : []
  for (const path of present) {
    // Windows refuses while a server of the agent's runs.
    if (!tracked.includes(path)) await rm(join(copy, path), { force: true }).catch(() => {})
  }
}

/**
 * Runs a step of git in an agent's copy. Where that replaces a database, what the former one has left beside it goes too: the
 * new one would take it for its own.
 */
export async function withoutFormerRecords<T>(copy: string, step: () => Promise<T>): Promise<T> {
  const stood = await lastCommitOf(copy)
  const answer = await step()
  // The step is done, and must not pass for one that has failed.
  await removeFormerRecords(copy, stood).catch((error) =>
    console.warn(`[git] records of a former database in ${copy}:`, error),
  )
  return answer
}

/**
 * Runs a step of git that takes the folder to this commit or merges that. Git would refuse for files that nobody has
 * changed, but where one is gone it writes the coming one.
 */
export async function pastUntouched(dir: string, commit: string, step: () => Promise<unknown>): Promise<void> {
  const loose = await looseFiles(dir)
  const coming = loose.length > 0 ? await differences(dir, await lastCommitOf(dir), commit) : new Map()
  const inTheWay = [
    ...(await untouchedIn(
      dir,
      loose.filter(({ path }) => coming.has(path)),
    )),
  ]
  try {
    for (const path of inTheWay) await rm(join(dir, path))
    await wholly(dir, commit, step)
  } finally {
    if (inTheWay.length > 0) await writeMissing(dir, inTheWay).catch(() => {}) // the step has written some
  }
}

/** Git rebases only where nothing at all is loose, not even what a tool has written anew in its own way. */
export async function restoreUntouched(dir: string): Promise<void> {
  const untouched = await untouchedIn(dir, await looseFiles(dir))
  if (untouched.size === 0) return
  const input = [...untouched].join('\0')
  await runGit(dir, [...SAFE_WRITE, 'checkout-index', '-q', '-u', '-f', '-z', '--stdin'], { input, long: true })
}

/**
 * Takes a checkout and its branch to another commit. Rejects for a loose edit in a file that would change. `said`: what git's
 * journal tells of it, where the commit was made there.
 */
export function moveTo(dir: string, commit: string, said?: string): Promise<void> {
  const env = said ? { GIT_REFLOG_ACTION: said } : undefined
  const move = () => runGit(dir, [...SAFE_WRITE, 'reset', '--quiet', '--keep', commit], { env, long: true })
  return withoutFormerRecords(dir, () =>
    wholly(dir, commit, move).catch(async (error: unknown) => {
      if (isCutOff(error)) throw error
      // Git refuses, with nothing changed, also for a file that a build has written anew with the same text.
      await runGit(dir, ['update-index', '-q', '--refresh']).catch(() => {}) // fails for every loose edit
      await pastUntouched(dir, commit, move)
    }),
  )
}
