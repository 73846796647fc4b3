import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, rm, unlink } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import {
  bringKeysOfGitCrypt,
  gitLine,
  gitLineOrEmpty,
  gitList,
  reflogOf,
  runGit,
  runGitOnPaths,
  tipOf,
  topLevelOrNone,
  withGitTurn,
  writeMissing,
} from '#main/base/git'
import { pathKey } from '#shared/platform'
import { excludeLinks } from './excludes.ts'
import type { PaneCopy } from './pane-copy.ts'
import { entryAt } from './working-tree.ts'

/** So far back the commit is looked for that a copy without a history began from. */
const MOST_COMMITS = 200

/** Where the repository keeps what belongs to this copy alone. Empty without a copy. */
async function gitFolderOf(copy: string): Promise<string> {
  const named = /^gitdir: (.+?)\r?\n?$/s.exec(await readFile(join(copy, '.git'), 'utf8').catch(() => ''))?.[1]
  return named ? resolve(copy, named) : ''
}

/** The same, for files of the application. */
export async function ownFolderOf(copy: string): Promise<string> {
  const folder = await gitFolderOf(copy)
  if (!folder) throw new Error(`В папке ${copy} нет копии проекта.`)
  return folder
}

async function hasRepository(copy: string): Promise<boolean> {
  const folder = await gitFolderOf(copy)
  return folder !== '' && existsSync(join(folder, 'HEAD'))
}

/**
 * Stands beside a copy while that is joined to another repository. Until git has an index that fits the files, they would
 * count as deleted, or as the agent's work.
 */
const unfinishedOf = (copy: string) => `${copy}.new`

/** False once the project was moved or cloned anew: git finds no repository in the copy then. */
export const isAttached = async (copy: string): Promise<boolean> =>
  (await hasRepository(copy)) && !existsSync(unfinishedOf(copy))

/** How many files differ between the first tree and each of the others. */
async function distances(repo: string, tree: string, others: readonly string[]): Promise<number[]> {
  const input = others.map((other) => `${tree} ${other}\n`).join('')
  const said = await runGit(repo, ['diff-tree', '--stdin', '-r', '--no-renames', '--shortstat'], { input, long: true })
  // A pair is named before its numbers, which are missing when nothing differs.
  const counts = said.split(/^[0-9a-f]{40,} [0-9a-f]{40,}$/m).slice(1)
  return counts.map((text) => Number(/(\d+) file/.exec(text)?.[1] ?? 0))
}

const hasCommit = async (repo: string, commit: string): Promise<boolean> =>
  (await gitLineOrEmpty(repo, ['cat-file', '-t', commit])) !== ''

/**
 * For a copy whose record doesn't say where it comes from, or names a commit that was lost: the commit of the project's branch
 * to which its files are most alike. Of several the oldest, since what a later one has would count as taken out by the agent.
 */
async function likeliestBase(copy: string): Promise<string> {
  const past = ['log', '--no-show-signature', '--first-parent', '-n', String(MOST_COMMITS)]
  const gone = await gitList(copy, [...past, '--diff-filter=D', '--no-renames', '--name-only', '-z', '--format='])
  await runGit(copy, ['add', '-u', '--', '.'], { long: true })
  const present = [...new Set(gone)].filter((path) => existsSync(join(copy, path)))
  if (present.length > 0) await runGitOnPaths(copy, ['add', '-f'], present)
  const commits = (await gitLine(copy, [...past, '--format=%H %T'])).split('\n').map((line) => line.split(' '))
  const trees = commits.map(([, tree = '']) => tree)
  const apart = await distances(copy, await gitLine(copy, ['write-tree']), trees)
  return commits[apart.lastIndexOf(Math.min(...apart))]?.[0] ?? 'HEAD'
}

type Attached = Pick<PaneCopy, 'copy' | 'branch' | 'links' | 'base'>

/**
 * Makes the files of a copy whose repository is gone a copy of the one that is there now. Call it under the write lock.
 * Its own commits went with the old repository: what they changed is loose now, and no file is touched. Where the repository
 * still has the copy's branch, missing files come back. Where it is cut off, the next call goes on.
 */
async function adoptFiles(repo: string, { copy, branch, base }: Attached): Promise<void> {
  const unfinished = unfinishedOf(copy)
  // Tells the next call that this one has not made the branch.
  const known = join(unfinished, 'known')
  const hasBranch = (await tipOf(repo, branch)) !== ''
  const wasKnown = hasBranch && (!existsSync(unfinished) || existsSync(known))
  await mkdir(wasKnown ? known : unfinished, { recursive: true })
  if (!(await hasRepository(copy))) {
    // Git names its folder for the copy by the last part of the path.
    const aside = join(unfinished, basename(copy))
    await rm(aside, { recursive: true, force: true })
    await gitLineOrEmpty(repo, ['worktree', 'remove', '--force', '--force', '--', aside])
    const place = hasBranch ? [aside, branch] : ['-b', branch, aside, 'HEAD']
    await runGit(repo, ['worktree', 'add', '-q', '--no-checkout', ...place], { long: true })
    await rename(join(aside, '.git'), join(copy, '.git'))
  }
  await runGit(repo, ['worktree', 'repair', copy])
  await bringKeysOfGitCrypt(copy)
  await runGit(copy, ['read-tree', 'HEAD'])
  if (wasKnown) {
    // `git worktree remove` forgets also a copy that it could delete only in part: a release would delete the rest.
    const inPlaceOfFolders = await gitList(copy, ['ls-files', '-z', '--killed'])
    const missing = await gitList(copy, ['ls-files', '-z', '--deleted'])
    const isReplaced = (path: string) => inPlaceOfFolders.some((file) => path.startsWith(`${file}/`))
    await writeMissing(
      copy,
      missing.filter((path) => !isReplaced(path)),
    )
  } else {
    const isKnown = base && (await hasCommit(repo, base))
    const begun = isKnown ? base : await likeliestBase(copy).catch(() => 'HEAD')
    await runGit(copy, ['reset', '-q', begun], { long: true })
  }
  await rm(unfinished, { recursive: true })
}

/**
 * Joins a copy to its repository again, after the project was moved or cloned anew. Call it under the write lock.
 * `hasMoved`: the copy itself was moved just now, of which its repository doesn't know.
 */
export async function reattach(repo: string, place: Attached, hasMoved = false): Promise<void> {
  const { copy, links } = place
  if (!(await entryAt(join(copy, '.git'))) || (!hasMoved && (await isAttached(copy)))) return
  // They led into a folder that is elsewhere now, or gone.
  for (const link of links) if (!existsSync(link) && (await entryAt(link))?.isSymbolicLink()) await unlink(link)
  await gitLineOrEmpty(repo, ['worktree', 'repair', copy])
  if (await isAttached(copy)) return
  await excludeLinks(
    repo,
    links.map((link) => relative(copy, link).replaceAll(sep, '/')),
  )
  await adoptFiles(repo, place)
}

/**
 * The commit from which the copy comes is in the project's history no more: that was begun anew, or cloned after a force-push.
 * Nobody can tell then what of the copy's files is its agent's work: a release would take back what was done in the project
 * since.
 */
export async function isOfFormerHistory(
  repo: string,
  { copy, base }: Pick<PaneCopy, 'copy' | 'base'>,
): Promise<boolean> {
  const mark = await entryAt(join(copy, '.git'))
  if (!mark || (await isAttached(copy))) return false
  if (base) {
    if (await hasCommit(repo, base)) return false
    // A project from a backup may be older than the copy. Then that has all of it, and what was lost since.
    const [last] = await reflogOf(repo, 'HEAD')
    return !last || last.at >= Math.floor(mark.mtimeMs / 1000)
  }
  const before = `--before=${new Date(mark.mtimeMs).toISOString()}`
  return (await gitLine(repo, ['log', '--no-show-signature', '-n', '1', before, '--format=%H'])) === ''
}

/** A conversation may be opened in the workspace of another project, whose files would all count as deleted in this copy. */
export async function isOfOtherProject({ repo, base }: PaneCopy, root: string): Promise<boolean> {
  const top = await topLevelOrNone(root).catch(() => '')
  if (!base || !top || pathKey(resolve(top)) === pathKey(repo)) return false
  return !(await hasCommit(top, base))
}

/** A workspace with panes keeps its folder, so no restart finds a project that was moved. */
export const HOW_TO_FOLLOW =
  'Если проект на внешнем диске, подключите его и перезапустите панель. Если он переехал, закройте её, откройте его новым ' +
  'воркспейсом и там продолжите этот разговор: «Сессии» → «Все проекты».'

/** For a copy whose project may have changed its place since the pane started. */
export async function requireAttached(paneCopy: PaneCopy): Promise<void> {
  const { repo, copy } = paneCopy
  if (!existsSync(join(repo, '.git'))) {
    throw new Error(
      `Основной папки проекта ${repo} больше нет: её перенесли или удалили. Работа цела и лежит в ${copy}. ` +
        `Скажи пользователю: ${HOW_TO_FOLLOW}`,
    )
  }
  if (await isAttached(copy)) return
  await withGitTurn(repo, async () => {
    if (await isOfFormerHistory(repo, paneCopy)) {
      throw new Error(
        `Историю git в ${repo} начали заново, переписали или скачали не всю, и эта копия с ней не связана. ` +
          `Работа цела и лежит в ${copy}. ` +
          'Скажи пользователю: после перезапуска у этой панели будет новая копия.',
      )
    }
    await reattach(repo, paneCopy)
  })
}
