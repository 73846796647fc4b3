// Git leaves the submodules of a new worktree empty, and those of a project as they were when its branch moves forward.
// They are filled from another checkout on this machine, so no server is asked, and commits that nobody has pushed arrive.

import { existsSync } from 'node:fs'
import { cp, link, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { areSameFiles, copyFileAtomic } from '#shared/platform'
import { differences } from './commits.ts'
import { inShell } from './in-shell.ts'
import { plainFilesIn } from './index-file.ts'
import { wholly } from './moves.ts'
import { reflogOf } from './reflog.ts'
import { branchOf, gitDirOf, headOf } from './repository.ts'
import { safeFile } from './revisions.ts'
import { eachRecord, gitLine, gitLineOrEmpty, gitList, runGit } from './runner.ts'
import { changedEntries, looseEntries, SAFE_WRITE } from './working-tree.ts'

interface Submodule {
  name: string
  path: string
}

/** Of one checkout alone, or of what is done in it at the moment. */
const NOT_COPIED = new Set([
  'index',
  'lfs',
  'logs',
  'modules',
  'objects',
  'worktrees',
  'ORIG_HEAD',
  'FETCH_HEAD',
  'MERGE_HEAD',
])

const isFilled = ({ path }: Pick<Submodule, 'path'>, checkout: string) => existsSync(join(checkout, path, '.git'))

export async function submodulesOf(checkout: string): Promise<Submodule[]> {
  if (!existsSync(join(checkout, '.gitmodules'))) return []
  const settings = await gitList(checkout, ['config', '-z', '-f', '.gitmodules', '--get-regexp', String.raw`\.path$`])
  const all = settings.map((setting) => {
    const end = setting.indexOf('\n')
    return { name: setting.slice('submodule.'.length, end - '.path'.length), path: setting.slice(end + 1) }
  })
  // A repository has a folder by this name.
  return all.filter(({ name }) => !/(?:^|[\\/])\.\.(?:[\\/]|$)/.test(name))
}

/** The commit of a submodule that the project names. */
const commitIn = (checkout: string, { path }: Pick<Submodule, 'path'>, commit: string) =>
  gitLineOrEmpty(checkout, ['rev-parse', '--verify', '-q', `${commit}:${path}`])

/** The submodules with commits or edits that the checkout's last commit lacks. */
export async function changedSubmodules(checkout: string, ...options: string[]): Promise<string[]> {
  if (!existsSync(join(checkout, '.gitmodules'))) return []
  const paths = await gitList(checkout, ['diff', '--name-only', '-z', ...options, 'HEAD', '--'])
  return paths.filter((path) => isFilled({ path }, checkout))
}

/**
 * Somebody has made the commit there himself, or chosen it: the project didn't name it when the submodule came there, nor has a
 * branch named it since.
 */
async function isOwnPlace(checkout: string, path: string): Promise<boolean> {
  const submodule = join(checkout, path)
  const [[came], places] = await Promise.all([reflogOf(submodule, 'HEAD'), reflogOf(checkout, 'HEAD')])
  const [stands, at] = [await headOf(submodule), came?.at ?? 0]
  const project = places.find((place) => place.at <= at)?.commit ?? places.at(-1)?.from
  if (project && stands === (await commitIn(checkout, { path }, project))) return false
  const naming = [`--find-object=${stands}`, `--max-age=${at}`, '--full-history', '--branches', '--remotes']
  const log = ['log', '--no-show-signature', '--format=%H', '-n', '1', ...naming, '--', path]
  return !(await gitLineOrEmpty(checkout, log))
}

/**
 * The submodule has never come to the commit that the project names here: this machine lacks that, say, or a file was in the way.
 * Committed as it stands, it would take the project's update back.
 */
export async function isLeftBehind(checkout: string, path: string, commit = 'HEAD'): Promise<boolean> {
  if (!isFilled({ path }, checkout)) return false
  const named = await commitIn(checkout, { path }, commit)
  const submodule = join(checkout, path)
  const places = named ? await reflogOf(submodule, 'HEAD') : []
  if (places.length === 0 || places.some(({ commit, from }) => commit === named || from === named)) return false
  return (await gitLineOrEmpty(submodule, ['merge-base', named, 'HEAD'])) !== named
}

/** The user has commits or edits there, or in a submodule of it, that no copy of the project gets. What he builds is none. */
export async function hasOwnWork(checkout: string, path: string): Promise<boolean> {
  if (await isOwnPlace(checkout, path)) return true
  const submodule = join(checkout, path)
  const edits = await changedEntries(submodule, '--untracked-files=no', '--ignore-submodules=all')
  return edits.length > 0 || (await ownSubmodules(submodule)).length > 0
}

export async function ownSubmodules(checkout: string): Promise<string[]> {
  const own: string[] = []
  // Git looks into none of them where one is broken.
  const changed = await changedSubmodules(checkout, '--ignore-submodules=untracked').catch(() => [])
  for (const path of changed) if (await hasOwnWork(checkout, path)) own.push(path)
  return own
}

/** Those left behind in which nobody has made anything: git lists them as changed, and yet they are no work. */
export async function idleSubmodules(checkout: string): Promise<string[]> {
  const idle: string[] = []
  for (const path of await changedSubmodules(checkout, '--ignore-submodules=dirty')) {
    if (!(await isLeftBehind(checkout, path)) || (await isOwnPlace(checkout, path))) continue
    if ((await looseEntries(join(checkout, path))).length === 0) idle.push(path)
  }
  return idle
}

/** Git and git-lfs never change such a file, so several repositories can have the same one. */
async function bringObjects(from: string, to: string): Promise<void> {
  await mkdir(to, { recursive: true })
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    if (entry.isDirectory()) await bringObjects(source, target)
    else if (!existsSync(target)) await link(source, target).catch(() => copyFileAtomic(source, target))
  }
}

/** Makes the folder a checkout of a repository with the same branches and settings. */
async function bringRepository(from: string, to: string, checkout: string): Promise<void> {
  for (const name of await readdir(from)) {
    if (!NOT_COPIED.has(name) && !name.endsWith('.lock'))
      await cp(join(from, name), join(to, name), { recursive: true })
  }
  await runGit(dirname(checkout), ['config', '-f', join(to, 'config'), 'core.worktree', relative(to, checkout)])
  // Last: from here on git works there, and its guard reads what the settings name.
  await mkdir(checkout, { recursive: true })
  await writeFile(join(checkout, '.git'), `gitdir: ${relative(checkout, to)}\n`)
}

/** A shallow clone lists the commits whose parents it lacks. Without that list git fails at each of them. */
async function bringEnds(from: string, to: string, checkout: string): Promise<void> {
  const endsIn = async (repository: string) =>
    (await readFile(join(repository, 'shallow'), 'utf8').catch(() => '')).split('\n').filter(Boolean)
  const own = await endsIn(to)
  const ends = new Set(own)
  for (const commit of await endsIn(from)) {
    const [, parent] = /^parent (\w+)$/m.exec(await runGit(checkout, ['cat-file', 'commit', commit])) ?? []
    if (parent && !(await gitLineOrEmpty(checkout, ['cat-file', '-t', parent]))) ends.add(commit)
  }
  if (ends.size > own.length) await writeFile(join(to, 'shallow'), `${[...ends].join('\n')}\n`)
}

export interface Filling {
  /** the checkout that has them */
  from: string
  /** another one of the same project */
  to: string
  /** Where `to` stood before: a submodule that somebody has moved since is left to him. */
  before?: string
  /** Where it is to stand; empty for what is in its index. */
  after?: string
}

/** Whoever has a commit has its files too, so those of git-lfs come first. */
async function bringStores(from: string, to: string): Promise<void> {
  const inLfs = join('lfs', 'objects')
  if (existsSync(join(from, inLfs))) await bringObjects(join(from, inLfs), join(to, inLfs))
  await bringObjects(join(from, 'objects'), join(to, 'objects'))
}

/** Keeps what no branch may have: git clears such commits away, however many commits of the project name them. */
const BROUGHT = 'refs/yelto/brought'

const hasCommit = async (repository: string, commit: string) =>
  (await gitLineOrEmpty(repository, ['rev-parse', '--verify', '-q', `${commit}^{commit}`])) !== ''

async function bringCommit(source: string, target: string, commit: string): Promise<void> {
  const kept = `${BROUGHT}/${commit}`
  if ((await headOf(target)) === commit || (await hasCommit(target, kept)) || !(await hasCommit(source, commit))) return
  const [from, to] = [await gitDirOf(source), await gitDirOf(target)]
  await bringStores(from, to)
  await bringEnds(from, to, target)
  // Last: it also tells that all has arrived. The commits that this one contains need no other reference.
  const contained = ['for-each-ref', `--merged=${commit}`, '--format=delete %(refname)', BROUGHT]
  const input = [await gitLine(target, contained), `update ${kept} ${commit}\n`].filter(Boolean).join('\n')
  await runGit(target, ['update-ref', '--stdin'], { input })
}

/** For one submodule, and those inside of it. Never rejects. */
async function bringNamed(submodule: Submodule, { from, to, after = 'HEAD' }: Omit<Filling, 'before'>): Promise<void> {
  try {
    const named = isFilled(submodule, from) && isFilled(submodule, to) && (await commitIn(to, submodule, after))
    if (!named) return
    const [source, target] = [join(from, submodule.path), await safeFile(to, submodule.path)]
    await bringCommit(source, target, named)
    await bringSubmoduleCommits({ from: source, to: target, after: named })
  } catch (error) {
    console.warn(`[git] коммиты подмодуля ${submodule.path} не дошли до ${to}:`, error)
  }
}

/**
 * Gives the submodules the commits that the project names in `after`, and moves none of them. Before a merge: what a submodule lacks
 * neither git nor an agent can join. Never rejects: such a merge ends in a conflict.
 */
export async function bringSubmoduleCommits(filling: Omit<Filling, 'before'>): Promise<void> {
  for (const submodule of await submodulesOf(filling.to).catch(() => [])) await bringNamed(submodule, filling)
}

/**
 * The commands that join what these submodules have with the commits that the project names in them, where they lack those. With
 * `since` only for what is new after it: an older one the user may have left on purpose.
 */
export async function submoduleMerges(
  checkout: string,
  paths: readonly string[],
  commit: string,
  since?: string,
): Promise<string[]> {
  const commands: string[] = []
  for (const path of paths) {
    const named = isFilled({ path }, checkout) && (await commitIn(checkout, { path }, commit))
    if (!named || (since && named === (await commitIn(checkout, { path }, since)))) continue
    if (!(await gitLineOrEmpty(join(checkout, path), ['rev-list', '-n', '1', named, '^HEAD', '--']))) continue
    commands.push(`git -C ${inShell(path)} merge ${named}`)
  }
  return commands
}

/** For an agent whose work conflicts in these files with the project's commit: of a submodule `git add` takes one version whole. */
export async function howToJoinSubmodules(checkout: string, files: readonly string[], commit: string): Promise<string> {
  const merges = await submoduleMerges(checkout, files, commit)
  return merges.length > 0
    ? `Сначала объедини подмодули в них самих: ${merges.join('; ')} — иначе чужие коммиты пропадут.`
    : ''
}

async function fill(submodule: Submodule, { from, to, before = 'HEAD', after = 'HEAD' }: Filling): Promise<void> {
  const [source, target] = [join(from, submodule.path), await safeFile(to, submodule.path)]
  const wanted = await commitIn(to, submodule, after)
  const isNew = !isFilled(submodule, to)
  const standsAt = isNew ? '' : await headOf(target)
  if (!wanted) return
  // Also where the user is at work, and it isn't moved: the commit may be in no other place that lasts.
  if (!isNew && standsAt !== wanted) await bringNamed(submodule, { from, to, after })
  const { path } = submodule
  const isLate = !isNew && standsAt !== (await commitIn(to, submodule, before))
  if (isLate && (!(await isLeftBehind(to, path, before)) || (await isOwnPlace(to, path)))) return
  if (standsAt !== wanted) {
    if (!(await hasCommit(source, wanted))) return
    if (isNew) {
      const [other, repository] = [await gitDirOf(source), join(await gitDirOf(to), 'modules', submodule.name)]
      await bringStores(other, repository)
      await bringRepository(other, repository, target)
    }
    // Taken off his branch, he would make his next commits on none. But it can only go forward.
    const hasBranch = !isNew && (await branchOf(target)) !== ''
    const goesAlong = hasBranch && (await gitLineOrEmpty(target, ['merge-base', standsAt, wanted])) === standsAt
    if (isLate && hasBranch && !goesAlong) return
    const move = goesAlong
      ? ['-c', 'merge.autoStash=false', 'merge', '--quiet', '--ff-only', '--no-overwrite-ignore', wanted]
      : ['checkout', '--quiet', isNew ? '--force' : '--no-overwrite-ignore', '--detach', wanted, '--']
    await wholly(target, wanted, () => runGit(target, [...SAFE_WRITE, ...move], { long: true }))
  }
  await fillSubmodules({ from: source, to: target, ...(standsAt && { before: standsAt }) })
}

/**
 * Checks out the submodules of a project at the commits that it names, as far as the other checkout has them. Rejects when
 * that fails for one, after the others.
 */
export async function fillSubmodules(filling: Filling): Promise<void> {
  const filled = (await submodulesOf(filling.to)).filter((submodule) => isFilled(submodule, filling.from))
  const failures: unknown[] = []
  for (const submodule of filled) await fill(submodule, filling).catch((error: unknown) => failures.push(error))
  if (failures.length > 0) throw failures[0]
}

/** Everything that a submodule has committed is on its server or in the other checkout. */
async function isKnown(source: string, target: string | undefined): Promise<boolean> {
  // What was brought is others' work.
  const own = ['rev-list', '--max-count=1', 'HEAD', `--exclude=${BROUGHT}/*`, '--all', '--not', '--remotes', '--']
  if (!(await gitLine(source, own))) return true
  if (!target) return false
  const tips = (await gitLine(source, ['for-each-ref', '--format=%(objectname) %(refname)'])).split('\n')
  const ownTips = tips.flatMap((tip) => (tip.includes(BROUGHT) ? [] : tip.split(' ', 1)))
  const input = `${[...ownTips, await gitLine(source, ['rev-parse', 'HEAD'])].join('\n')}\n`
  return !/ missing$/m.test(await runGit(target, ['cat-file', '--batch-check'], { input }))
}

/** By the index, which also has the repositories that somebody has added to the project like any other folder. */
export async function submodulesInIndex(checkout: string): Promise<string[]> {
  if (await plainFilesIn(await gitDirOf(checkout), 'none')) return []
  const paths: string[] = []
  await eachRecord(checkout, ['ls-files', '--stage', '-z'], (entry) => {
    if (entry.startsWith('160000 ')) paths.push(entry.slice(entry.indexOf('\t') + 1))
  })
  return paths
}

/**
 * Repositories that somebody has cloned in the checkout and committed between these commits like any other folder: nobody else gets
 * their files.
 */
export async function clonesCommitted(checkout: string, from: string, to: string): Promise<string[]> {
  const isRepository = (version: string) => version.startsWith('160000 ')
  const clones = [...(await differences(checkout, from, to))].flatMap(([path, [before, after]]) =>
    isRepository(after) && !isRepository(before) && isFilled({ path }, checkout) ? [path] : [],
  )
  const submodules = clones.length > 0 ? await submodulesOf(checkout) : []
  return clones.filter((clone) => !submodules.some(({ path }) => path === clone))
}

/**
 * What somebody has written in the folders of submodules that are not checked out, and the project's own folder lacks: git never
 * lists it, nor takes it into a commit.
 */
export async function filesInEmptySubmodules(checkout: string, project: string): Promise<string[]> {
  const empty = (await submodulesInIndex(checkout)).filter((path) => !isFilled({ path }, checkout))
  if (empty.length === 0) return []
  // Without an index these are folders like others.
  const env = { GIT_INDEX_FILE: join(await gitDirOf(checkout), 'no-index') }
  const files = await gitList(checkout, ['ls-files', '--others', '--exclude-standard', '-z', '--', ...empty], { env })
  const own: string[] = []
  for (const path of files) if (!(await areSameFiles(join(project, path), join(checkout, path)))) own.push(path)
  return own
}

/**
 * The submodules in a checkout that is to be removed, also those that only the index names. Rejects when one has something
 * that `to` lacks.
 */
export async function requireKnownSubmodules({ from, to }: Pick<Filling, 'from' | 'to'>): Promise<string[]> {
  const filled = (await submodulesInIndex(from)).filter((path) => isFilled({ path }, from))
  for (const path of filled) {
    const [source, target] = [join(from, path), join(to, path)]
    // The user may have told git to hide new files.
    const loose = await runGit(source, ['status', '--porcelain', '--untracked-files=normal'])
    if (loose || !(await isKnown(source, isFilled({ path }, to) ? target : undefined))) {
      throw new Error(`В подмодуле ${path} есть работа, которой нет в основной папке.`)
    }
    await requireKnownSubmodules({ from: source, to: target })
  }
  return filled
}
