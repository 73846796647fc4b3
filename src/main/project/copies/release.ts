import { relative, sep } from 'node:path'
import {
  branchOf,
  gitFailure,
  gitLine,
  gitLineOrEmpty,
  gitList,
  leavesOutHooks,
  runGit,
  runGitOnPaths,
  runGitWithHooks,
  withGitWrite,
} from '#main/base/git'
import { excludeServiceFiles } from '#main/project/files'
import type { PaneCopy } from './pane-copy.ts'
import { refreshShared } from './shared-folders.ts'
import { snapshotMain } from './snapshot.ts'
import { conflictedFiles, LONG_PATHS, looseEntries, runAsAuthor } from './working-tree.ts'

const MERGE_MESSAGE = 'Выпущенное другими окнами — в копию'
/**
 * The user's settings must neither forbid a merge commit nor put loose edits into a stash. Quiet, because git dies at
 * its first word when the application has been killed meanwhile.
 */
const MERGE = [...LONG_PATHS, '-c', 'merge.autoStash=false', '-c', 'core.quotePath=false', 'merge', '--quiet']
const LINK_MODE = '120000'
const MOST_NAMED = 20

export interface Released {
  kind: 'released'
  commit: string
  /** the main folder's branch */
  target: string
  /** subjects of the commits that came into the copy on the way */
  incoming: string[]
  /** false when the main folder had everything already */
  fresh: boolean
  /** The project has hooks, and they did not run. */
  withoutHooks: boolean
}

export interface Blocked {
  kind: 'blocked'
  reason: string
  files: string[]
}

export type ReleaseOutcome = Released | Blocked | { kind: 'conflict'; files: string[] }

const blocked = (reason: string, files: string[] = []): Blocked => ({ kind: 'blocked', reason, files })

/** The copy's links that this listing of the index or of a commit holds as links. */
async function linksIn(listing: string[], { copy, links }: PaneCopy): Promise<string[]> {
  if (links.length === 0) return []
  const paths = new Set(links.map((link) => relative(copy, link).replaceAll(sep, '/')))
  const records = (await gitList(copy, listing)).filter((record) => record.startsWith(LINK_MODE))
  return records.map((record) => record.slice(record.indexOf('\t') + 1)).filter((path) => paths.has(path))
}

async function commitAll(paneCopy: PaneCopy, message: string) {
  const { copy } = paneCopy
  // A merge that was left open is concluded also when it changes nothing.
  const merging = await gitLineOrEmpty(copy, ['rev-parse', '-q', '--verify', 'MERGE_HEAD'])
  if (!merging && (await looseEntries(copy)).length === 0) return
  await runGit(copy, [...LONG_PATHS, 'add', '-A', '--', '.'], { long: true })
  const links = await linksIn(['ls-files', '--stage', '-z'], paneCopy)
  if (links.length > 0) await runGitOnPaths(copy, ['rm', '-q', '--cached', '-f'], links)
  const staged = await runGit(copy, ['diff', '--cached', '--name-only'])
  if (merging || staged) await runAsAuthor(copy, ['commit', '-q', '-m', message])
}

function refusalOf(said: string): Blocked {
  const files = said
    .split(/\r?\n/)
    .filter((line) => /^\s+(?!Please|Aborting|hint:)\S/i.test(line))
    .map((line) => line.trim())
  const reason = /overwritten|untracked/i.test(said)
    ? 'В основной папке прямо сейчас правят те же файлы (окно без своей копии или человек).'
    : `Основная папка не приняла работу: ${said.slice(0, 300)}`
  return blocked(reason, files.slice(0, MOST_NAMED))
}

async function fastForward(repo: string, target: string, commit: string) {
  if ((await branchOf(repo)) !== target) throw new Error(`в ней больше не выбрана ветка ${target}.`)
  // Left to itself git writes over ignored files without a word.
  await runGitWithHooks(repo, [...MERGE, '--ff-only', '--no-overwrite-ignore', commit])
}

/**
 * Commits the copy's work, merges the main folder's into it, and moves the main folder forward to the result: so a
 * conflict only ever arises in the copy. Rejects for what none of the outcomes describes.
 */
export async function releaseCopy(paneCopy: PaneCopy, note: string): Promise<ReleaseOutcome> {
  const { repo, copy } = paneCopy
  const unresolved = await conflictedFiles(copy)
  if (unresolved.length > 0) return { kind: 'conflict', files: unresolved }
  await excludeServiceFiles(repo)
  const withoutHooks = await leavesOutHooks(copy)
  await commitAll(paneCopy, note.trim() || 'Работа окна')

  let target = ''
  try {
    await withGitWrite(repo, async () => {
      target = await branchOf(repo)
      if (!target) throw new Error('В основной папке не выбрана ветка (detached HEAD).')
      await snapshotMain(repo)
    })
  } catch (error) {
    return blocked(gitFailure(error).slice(0, 400))
  }

  const main = `refs/heads/${target}`
  const log = ['log', '--no-show-signature', '--format=%s', '-n', String(MOST_NAMED), `HEAD..${main}`, '--']
  const incoming = (await gitLineOrEmpty(copy, log)).split('\n').filter(Boolean)
  try {
    await runAsAuthor(copy, [...MERGE, '--ff', '--no-edit', '-m', MERGE_MESSAGE, main])
  } catch (error) {
    const files = await conflictedFiles(copy)
    if (files.length === 0) throw error
    return { kind: 'conflict', files }
  }

  await refreshShared(paneCopy)

  const commit = await gitLine(copy, ['rev-parse', 'HEAD'])
  const fresh = (await gitLine(copy, ['rev-list', '--count', `${main}..${commit}`, '--'])) !== '0'
  const released: Released = { kind: 'released', commit, target, incoming, fresh, withoutHooks }
  if (!fresh) return released

  const links = await linksIn(['ls-tree', '-r', '-z', commit], paneCopy)
  if (links.length > 0) {
    throw new Error(
      `В коммит попала ссылка на папку основного проекта: ${links.join(', ')}. Выпуск заменил бы ею саму папку. ` +
        'Убери ссылку из git (git rm --cached) и закоммить.',
    )
  }
  return withGitWrite(repo, () => fastForward(repo, target, commit)).then(
    () => released,
    (error: unknown) => refusalOf(gitFailure(error)),
  )
}
