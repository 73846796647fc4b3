import { randomUUID } from 'node:crypto'
import { copyFile, lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { objectOrEmpty, textOrEmpty } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import type { GitAction, GitActionResult } from '#shared/project/git'
import type { OwnStep } from './guard.ts'
import { keepingEdits } from './hook-commits.ts'
import { runGitWithoutHooks } from './hooks.ts'
import { gitHunkPatches, textDiff } from './hunks.ts'
import { requireNoObstacle } from './obstacles.ts'
import { settingsInForce } from './own-settings.ts'
import { GitError, isGitLocked, lacksAuthor } from './process.ts'
import { type Push, preparePush } from './push.ts'
import { branchOf, discardDirOf, headOf } from './repository.ts'
import { gitFileRevision, gitRevision, MISSING, pathIn, safeFile } from './revisions.ts'
import {
  eachRecord,
  gitFailure,
  gitLine,
  gitList,
  runGit,
  runGitOnPaths,
  runGitWithHooks,
  shortened,
} from './runner.ts'
import { isMerging } from './unasked.ts'
import { addToIndex, conflictedFiles, SAFE_WRITE } from './working-tree.ts'
import { withGitWrite } from './write-lock.ts'

const MOST_PATHS = 1000
const MESSAGE_LENGTH = 10_000
const WANTS_TERMINAL = /\/dev\/tty/
/** Git says so before it changes anything. */
const WOULD_OVERWRITE = /^error: .* would be (?:overwritten|removed) by (?:revert|merge)/m
const UNSAVED = 'Сначала сохраните изменения рабочей копии'

interface Running {
  repo: string
  revision: string
  /** as the page sent it */
  action: Record<string, unknown>
  /** What has happened so far: the user hears of it also when a later step fails. */
  done: Pick<GitActionResult, 'committed' | 'backup'>
}

async function expectFile({ repo, action }: Running, path: string, otherwise: string) {
  if (action.fileRevision !== (await gitFileRevision(repo, path))) throw new Error(otherwise)
}

const STARTS = /^@@ -(\d+)((?:,\d+)? \+)(\d+)/m

/**
 * Git looks for a hunk from the line on that it has on the other side. That line counts what the hunks before it add or take
 * away, and they are not in this patch: a later block alike would be changed. `staged`: the index has the new side.
 */
const aimed = (patch: string, staged: boolean) => patch.replace(STARTS, staged ? '@@ -$3$2$3' : '@@ -$1$2$1')

async function moveHunk(running: Running, staged: boolean) {
  const { repo, revision, action } = running
  const path = pathIn(repo, action.path)
  await expectFile(running, path, 'Файл изменился. Снова откройте diff.')
  const hunk = gitHunkPatches(await textDiff(repo, path, staged)).find(({ id }) => id === action.hunkId)
  if (!hunk) throw new Error('Фрагмент изменился или требует действия над всем файлом. Обновите diff.')
  const apply = ['apply', '--cached', '--whitespace=nowarn', ...(staged ? ['--reverse'] : [])]
  const input = aimed(hunk.patch, staged)
  await runGit(repo, [...apply, '--check'], { input })
  const moved = 'Изменения появились во время операции. Обновите diff.'
  if ((await gitRevision(repo)) !== revision) throw new Error(moved)
  await expectFile(running, path, moved)
  await runGit(repo, apply, { input })
}

async function pathsOf({ repo, action: { paths } }: Running): Promise<string[]> {
  if (!Array.isArray(paths) || paths.length === 0 || paths.length > MOST_PATHS) throw new Error('Выберите файлы')
  const checked = paths.map((path) => pathIn(repo, path))
  await Promise.all(checked.map((path) => safeFile(repo, path)))
  return checked
}

async function stage(running: Running) {
  const { repo } = running
  const paths = await pathsOf(running)
  // The earlier name of a renamed file is neither on disk nor in the index, and git would refuse all for its sake.
  const isThere = await Promise.all(paths.map((path) => lstat(join(repo, path)).catch(() => false)))
  const unknown = new Set(paths.filter((_, at) => !isThere[at]))
  if (unknown.size > 0) await eachRecord(repo, ['ls-files', '-z'], (path) => void unknown.delete(path))
  const known = paths.filter((path) => !unknown.has(path))
  await addToIndex(repo, known.length > 0 ? known : paths)
}

async function unstage(running: Running) {
  const paths = await pathsOf(running)
  const command = (await headOf(running.repo)) ? ['restore', '--staged'] : ['rm', '--cached', '-f']
  await runGitOnPaths(running.repo, command, paths)
}

/** Git gives a reason for whatever it refuses itself. */
const isSilent = (error: unknown) => error instanceof GitError && !error.stderr.trim()

async function commit({ repo, action: { message }, done }: Running) {
  if (typeof message !== 'string' || !message.trim() || message.length > MESSAGE_LENGTH || message.includes('\0')) {
    throw new Error('Введите сообщение коммита')
  }
  const hasStaged = (await runGit(repo, ['diff', '--cached', '--name-only'])) !== ''
  // A merge that kept our side everywhere changes no file, and still has to be concluded.
  if (!hasStaged && !(await isMerging(repo))) throw new Error('В индексе нет изменений')
  await requireNoObstacle(repo)
  const args = ['commit', '-m', message.trim()]
  const run = () =>
    runGitWithHooks(repo, args).catch((error: unknown) => {
      if (!WANTS_TERMINAL.test(gitFailure(error))) {
        throw isSilent(error) ? new Error('Коммит остановил хук проекта. Почему, он не сказал.') : error
      }
      // Such a hook asks for the message, which is there already.
      return runGitWithoutHooks(repo, ['prepare-commit-msg'], args)
    })
  await keepingEdits(repo, run)
  done.committed = await headOf(repo)
}

const NAME = /^[^-<>\p{Cc}][^<>\p{Cc}]{0,99}$/u
const EMAIL = /^[^-\s<>@][^\s<>@]*@[^\s<>@]+$/

async function setAuthor({ repo, action }: Running) {
  const [name, email] = [action.name, action.email].map((value) => textOrEmpty(value).trim())
  if (!name || !email || !NAME.test(name) || !EMAIL.test(email)) throw new Error('Укажите имя и почту автора коммитов')
  // What a repository says that several accounts share would hold for the commits of all of them.
  const isShared = (await settingsInForce(repo)).has('core.sharedrepository')
  const set = ['config', isShared ? '--global' : '--local']
  await runGit(repo, [...set, 'user.name', name])
  await runGit(repo, [...set, 'user.email', email])
}

async function discard(running: Running) {
  const { repo, action, done } = running
  const { fileRevision } = action
  const path = pathIn(repo, action.path)
  await expectFile(running, path, 'Файл изменился. Снова откройте diff перед отменой.')
  const file = await safeFile(repo, path)
  const tracked = await runGit(repo, ['ls-files', '--', path])
  if (fileRevision !== MISSING) {
    const folder = join(await discardDirOf(repo), randomUUID())
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
    await copyFile(file, join(folder, 'content'))
    await writeFile(join(folder, 'metadata.json'), JSON.stringify({ path, repo, fileRevision, createdAt: Date.now() }))
    done.backup = join(folder, 'content')
    await expectFile(running, path, 'Файл изменился во время операции. Исходная копия сохранена.')
  }
  // Only announced by `git add -N`, it has no earlier content.
  const announced = tracked && (await runGit(repo, ['diff', '--name-only', '--diff-filter=A', '--', path]))
  if (tracked && !announced) {
    // Git-lfs may have to fetch it.
    await runGit(repo, [...SAFE_WRITE, 'restore', '--worktree', '--', path], { long: true })
    return
  }
  if (announced) await runGit(repo, ['rm', '-q', '--cached', '-f', '--', path])
  if (done.backup) await rm(file)
  else if (!announced) throw new Error('Файл не найден')
}

/** What is ignored git takes for worthless: a revert that brings back a file would write it over the user's present one. */
async function requireNothingLost(repo: string, id: string) {
  const deleted = ['diff-tree', '-r', '-z', '--no-commit-id', '--name-only', '--no-renames', '--diff-filter=D', id]
  const coming = new Set(await gitList(repo, deleted))
  if (coming.size === 0) return
  const lost: string[] = []
  await eachRecord(repo, ['ls-files', '--others', '-z'], (path) => void (coming.has(path) && lost.push(path)))
  if (lost.length === 0) return
  throw new Error(
    `Отмена коммита заменила бы прежними версиями ваши файлы, которых нет в Git: ${lost.join(', ')}. Уберите их из папки и повторите.`,
  )
}

async function revert({ repo, action: { commit: id }, done }: Running) {
  if (typeof id !== 'string' || !/^[0-9a-f]{40,64}$/.test(id)) throw new Error('Нужен полный идентификатор коммита')
  if (await runGit(repo, ['status', '--porcelain', '--untracked-files=normal'])) {
    throw new Error(UNSAVED)
  }
  const [, ...parents] = (await gitLine(repo, ['rev-list', '--parents', '-n', '1', id])).split(' ')
  if (parents.length > 1) throw new Error('Для merge-коммита требуется выбор основного родителя')
  await requireNoObstacle(repo)
  await requireNothingLost(repo, id)
  try {
    await runGitWithHooks(repo, ['revert', '--no-edit', id])
  } catch (error) {
    // Nothing has begun, and what is in the index by now is the work of the git that held the lock.
    if (isGitLocked(error)) throw error
    // An agent may have written or staged something since the look above.
    if (error instanceof GitError && WOULD_OVERWRITE.test(error.stderr)) throw new Error(UNSAVED)
    const files = await conflictedFiles(repo).catch(() => [])
    // Nothing was changed before, so nothing but the half-done revert is lost. `--abort` would also rewind a paused cherry-pick.
    await runGit(repo, [...SAFE_WRITE, 'reset', '--merge']).catch(() => {})
    if (files.length === 0) throw error
    throw new Error(`Коммит не отменён: те же строки изменили и позже (${files.join(', ')}). Файлы остались как были.`)
  }
  done.committed = await headOf(repo)
}

const ACTIONS: Record<GitAction['kind'], (running: Running) => Promise<void> | Promise<Push>> = {
  'stage-hunk': (running) => moveHunk(running, false),
  'unstage-hunk': (running) => moveHunk(running, true),
  stage,
  unstage,
  commit,
  async 'commit-push'(running) {
    await commit(running)
    return preparePush(running.repo)
  },
  push: ({ repo }) => preparePush(repo),
  'set-author': setAuthor,
  discard,
  revert,
}

const STEPS: Partial<Record<GitAction['kind'], readonly OwnStep[]>> = {
  commit: ['commit'],
  'commit-push': ['commit', 'push'],
  push: ['push'],
  revert: ['commit'],
}

/** The steps of an action for which the repository may name programs of its own. */
export const stepsOf = (action: unknown): readonly OwnStep[] =>
  Object.entries(STEPS).find(([kind]) => kind === objectOrEmpty(action).kind)?.[1] ?? []

/** Carries out one action of the changes panel, unless the repository moved since the user saw it. Never rejects. */
export async function gitAction(request: unknown): Promise<GitActionResult> {
  const { root, revision, branch, action: asked } = objectOrEmpty(request)
  if (typeof root !== 'string' || typeof revision !== 'string' || !/^[0-9a-f]{64}$/.test(revision)) {
    return { ok: false, error: 'Обновите список изменений' }
  }
  const done: Running['done'] = {}
  try {
    const push = await withGitWrite(root, async (repo) => {
      if ((await gitRevision(repo)) !== revision) {
        throw new Error('HEAD или индекс изменился. Обновите список и проверьте изменения перед повтором.')
      }
      // Another branch may stand at the same commit. Without one, git's status has this name.
      if (branch !== undefined && branch !== ((await branchOf(repo)) || '(detached)')) {
        throw new Error('Текущая ветка сменилась. Проверьте изменения перед повтором.')
      }
      const action = objectOrEmpty(asked)
      const run = Object.entries(ACTIONS).find(([kind]) => kind === action.kind)?.[1]
      if (!run) throw new Error('Неизвестное действие Git')
      return run({ repo, revision, action, done })
    })
    if (push) await push()
    return { ok: true, ...done }
  } catch (error) {
    return { ok: false, ...done, error: shortened(gitFailure(error)), ...(lacksAuthor(error) && { lacksAuthor: true }) }
  }
}
