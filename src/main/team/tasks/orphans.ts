import { lstat, realpath, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  changedEntries,
  commonDirOf,
  conflictsIn,
  gitLineOrEmpty,
  lastCommitOf,
  listWorktrees,
  removeOwnCopy,
  requireUnused,
  runGit,
  withGitTurn,
  worktreesDirOf,
} from '#main/base/git'
import { pathKey, sha256 } from '#shared/platform'
import type { CandidateCleanup, OrphanCandidate, TaskRecord, TaskWorkspace } from '#shared/team/tasks'
import { isCandidatePath, isOfOtherProfile, retainedRefOf } from './candidates.ts'
import { lostWith, named, type TaskCopy } from './worktrees.ts'

const REMOVABLE = 'Чистая временная копия. Коммит будет сохранён отдельной ссылкой Git.'
/** Each costs some steps of git. The others come when these are gone, so those that have to stay don't count. */
const MOST_REMOVABLE = 50

async function requireOwnPlace(path: string): Promise<void> {
  const moved = (await lstat(path)).isSymbolicLink() || pathKey(await realpath(path)) !== pathKey(path)
  if (moved) throw new Error(`${path} leads elsewhere`)
}

/** What goes with a candidate besides its commit. Nobody works there, so it may. Throws for a copy that can't be inspected. */
async function leftIn(copy: string): Promise<string> {
  const conflicts = await conflictsIn(copy)
  if (conflicts.length > 0) {
    return `Неразобранный конфликт слияния: ${named(conflicts)}. Обе ветки останутся в Git; правки, сделанные в этой папке, удалятся.`
  }
  const changed = (await changedEntries(copy, '--untracked-files=normal')).map(({ path }) => path)
  return changed.length > 0 ? `Временная копия. Удалятся файлы, которых нет ни в одном коммите: ${named(changed)}.` : ''
}

/** `only`: the one copy that is to be looked at. Git takes seconds for each in a large project. */
async function candidatesIn(
  repo: string,
  protectedPaths: readonly string[],
  finished: readonly TaskCopy[],
  only?: string,
): Promise<OrphanCandidate[]> {
  const used = new Set(protectedPaths.map(pathKey))
  const ofTasks = new Map(finished.map((copy) => [pathKey(copy.workspace.worktree), copy]))
  // The copies of a team's roles lie beside that of the task which integrates them.
  const projects = [repo, ...finished.map(({ workspace }) => workspace.root)]
  const folders = new Set(projects.map((project) => pathKey(worktreesDirOf(project))))
  const { ok, items, error } = await listWorktrees(repo)
  if (!ok) throw new Error(error)
  const orphans: OrphanCandidate[] = []
  for (const { path, head = '', detached, branch, locked } of items) {
    if (only !== undefined && pathKey(path) !== pathKey(only)) continue
    const ofTask = ofTasks.get(pathKey(path))
    const folder = dirname(path)
    if (!(ofTask || isCandidatePath(path)) || !folders.has(pathKey(folder)) || used.has(pathKey(path))) continue
    if (!ofTask && (await isOfOtherProfile(path))) continue
    if (orphans.filter(({ removable }) => removable).length >= MOST_REMOVABLE) break
    let commit = head
    let reason = ''
    let about = REMOVABLE
    if (ofTask ? branch !== ofTask.workspace.branch || locked : !detached || branch || locked)
      reason = ofTask
        ? 'В копии выбрана другая ветка, или Git её не отпускает'
        : 'Рабочая копия не является свободным detached-кандидатом'
    try {
      await requireOwnPlace(folder)
      await requireOwnPlace(path)
      if ((await commonDirOf(repo)) !== (await commonDirOf(path))) throw new Error('another repository')
      if (ofTask) {
        const { unsaved, others } = await lostWith(ofTask)
        const lost = others.length > 0 ? `: ${named(others)}` : ''
        about = `Копия завершённой задачи «${ofTask.task.title}». Её ветка со всеми коммитами останется; файлы вне Git удалятся${lost}.`
        if (unsaved.length > 0) reason ||= `Есть незакоммиченные файлы. Очистка запрещена: ${named(unsaved)}.`
      } else about = (await leftIn(path)) || REMOVABLE
      commit = await lastCommitOf(path)
    } catch {
      reason = 'Путь отсутствует, перенаправлен или не прошёл проверку Git. Автоочистка запрещена.'
    }
    const shown = reason || about
    const digest = sha256(JSON.stringify({ repo: pathKey(repo), path: pathKey(path), commit, shown }))
    orphans.push({ path, commit, digest, removable: !reason, reason: shown })
  }
  return orphans
}

/** The copies of finished tasks, and candidate copies that no task refers to. */
export const inspectOrphanCandidates = (
  root: string,
  protectedPaths: readonly string[],
  finished: readonly TaskCopy[] = [],
): Promise<OrphanCandidate[]> => withGitTurn(root, (repo) => candidatesIn(repo, protectedPaths, finished))

/** Without force: what has come into the copy since it was looked at keeps it. */
export async function removeTaskCopy(repo: string, { worktree, branch }: TaskWorkspace): Promise<CandidateCleanup> {
  const commit = await lastCommitOf(worktree)
  for (const { letters, path } of await changedEntries(worktree, '--untracked-files=normal')) {
    if (letters === '??') await rm(join(worktree, path), { recursive: true, force: true })
  }
  await removeOwnCopy(repo, worktree)
  await rmdir(dirname(worktree)).catch(() => {}) // others lie there
  return { retainedRef: `refs/heads/${branch}`, commit }
}

/** `endWork`: of the agents of a finished task, before its copy is removed. */
export const cleanupOrphanCandidate = (
  root: string,
  path: string,
  digest: string,
  protectedPaths: readonly string[],
  finished: readonly TaskCopy[] = [],
  endWork?: (task: TaskRecord) => Promise<void>,
): Promise<CandidateCleanup> =>
  withGitTurn(root, async (repo) => {
    const [found] = await candidatesIn(repo, protectedPaths, finished, path)
    if (!found?.removable || found.digest !== digest) {
      throw new Error('Кандидат изменился, используется задачей или содержит файлы. Просмотрите список снова.')
    }
    const copy = finished.find(({ workspace }) => pathKey(workspace.worktree) === pathKey(path))
    if (copy) await endWork?.(copy.task)
    await requireUnused(path)
    if (copy) return removeTaskCopy(repo, copy.workspace)
    const { commit } = found
    const retainedRef = retainedRefOf(found.path)
    const before = await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', retainedRef])
    if (before && before !== commit) throw new Error('Ссылка восстановления уже занята другим коммитом')
    // Git refuses when the ref has changed since. What the user has been told goes, too.
    await runGit(repo, ['update-ref', retainedRef, commit, before || '0'.repeat(commit.length)])
    await removeOwnCopy(repo, found.path, true)
    return { retainedRef, commit }
  })
