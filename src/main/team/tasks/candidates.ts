import { randomUUID } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { gitFailure, gitLine, gitList, headOf, runGit, runGitWithHooks } from '#main/base/git'
import { pathKey } from '#shared/platform'
import type { MergeCandidate, TaskWorkspace } from '#shared/team/tasks'
import { withGitTurn } from './git-turn.ts'
import { assertClean, LONG_PATHS, requireAll, shortCopyName, standOf, verifyWorkspace } from './worktrees.ts'

const CANDIDATE_NAME = /^check-(?:[0-9a-f]{12}|[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/i

/** The files that stand in the way of a merge. */
const OVERWRITTEN = /would be overwritten by merge:((?:\n\t.+)+)/

export const isCandidatePath = (path: string): boolean => CANDIDATE_NAME.test(basename(path))

/** Keeps a candidate's commit reachable when its copy is gone. */
export const retainedRefOf = (candidate: string): string => `refs/yelto/retained-candidates/${basename(candidate)}`

/** A branch moved after the candidate was built: a new candidate can still succeed. */
export class MergeCandidateOutdatedError extends Error {}

/** A copy at the head of the target branch with the task merged in. */
export const prepareMergeCandidate = (workspace: TaskWorkspace): Promise<MergeCandidate> =>
  withGitTurn(workspace.root, async (repo) => {
    const { worktree: copy, targetBranch } = workspace
    const unsaved =
      'В копии задачи остались незакоммиченные изменения. Сохраните результат в её ветке и повторите проверку.'
    const verified = verifyWorkspace(workspace)
    await requireAll(verified, assertClean(copy, unsaved))
    const { project, copy: task } = await verified
    const target = `refs/heads/${targetBranch}`
    const baseCommit = project.ref === target ? project.head : await gitLine(repo, ['rev-parse', '--verify', target])
    const sourceCommit = task.head
    const worktree = join(dirname(copy), `check-${shortCopyName(randomUUID())}`)
    await runGitWithHooks(repo, [...LONG_PATHS, 'worktree', 'add', '--detach', worktree, baseCommit])
    try {
      await runGitWithHooks(worktree, [...LONG_PATHS, 'merge', '--no-ff', '--no-edit', sourceCommit])
    } catch (error) {
      // Git names them in its output, not in its error.
      const files = await gitList(worktree, ['diff', '--name-only', '--diff-filter=U', '-z'])
      const said = (files.join(', ') || gitFailure(error)).slice(0, 300)
      throw new Error(`Не удалось собрать кандидат слияния. Конфликт сохранён в ${worktree}. ${said}`)
    }
    return { worktree, commit: await headOf(worktree), sourceCommit, baseCommit, targetBranch }
  })

/** Removes the copy; its commit stays under a ref. A path that can't be a candidate of the task is left alone. */
export async function discardMergeCandidate(workspace: TaskWorkspace, { worktree, commit }: MergeCandidate) {
  const besideTask = pathKey(dirname(worktree)) === pathKey(dirname(workspace.worktree))
  if (!isCandidatePath(worktree) || !besideTask) return
  await withGitTurn(workspace.root, async (repo) => {
    await runGit(repo, ['update-ref', retainedRefOf(worktree), commit])
    await runGit(repo, ['worktree', 'remove', '--force', '--', worktree], { long: true })
  })
}

/** Moves the project's branch to exactly the commit that was checked, and only when nothing has moved since. */
export const acceptMergeCandidate = (workspace: TaskWorkspace, candidate: MergeCandidate): Promise<string> =>
  withGitTurn(workspace.root, async (project) => {
    const { worktree: copy } = workspace
    const [{ project: target, copy: task }, built] = await Promise.all([
      verifyWorkspace(workspace),
      standOf(candidate.worktree),
    ])
    if (target.ref !== `refs/heads/${candidate.targetBranch}`) {
      throw new Error('Выбрана другая целевая ветка. Вернитесь в исходную ветку перед приёмкой.')
    }
    if (target.head !== candidate.baseCommit) {
      throw new MergeCandidateOutdatedError('Целевая ветка изменилась. Требуется новый кандидат и повторная проверка.')
    }
    if (task.head !== candidate.sourceCommit) {
      throw new MergeCandidateOutdatedError('Результат задачи изменился. Требуется повторная проверка.')
    }
    if (built.head !== candidate.commit) throw new Error('Проверенный кандидат изменился')
    await requireAll(
      assertClean(
        project,
        'В исходном проекте есть несохранённые изменения. Автослияние остановлено; ваши файлы не изменены.',
      ),
      assertClean(copy, 'Копия задачи изменилась после проверки'),
      assertClean(candidate.worktree, 'Проверка изменила файлы кандидата. Автослияние остановлено.'),
    )

    // By itself git replaces ignored files without a word, and nobody else has them.
    await runGitWithHooks(project, ['merge', '--ff-only', '--no-overwrite-ignore', candidate.commit]).catch((error) => {
      const files = OVERWRITTEN.exec(gitFailure(error))?.[1]
      if (!files) throw error
      throw new Error(
        `Слияние заменило бы ваши файлы, которых нет в Git:${files.replaceAll('\n\t', ' ')}. Они не изменены: уберите их из проекта или из ветки задачи и повторите проверку.`,
      )
    })
    if ((await headOf(project)) !== candidate.commit) {
      throw new Error('Неизвестный результат интеграции. Проверьте HEAD перед повтором.')
    }
    return candidate.commit
  })
