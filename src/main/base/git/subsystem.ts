import { yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import { objectOrEmpty, textOrEmpty } from '#shared/base'
import { sayHidden, type WorktreeRemoval } from '#shared/project/git'
import { gitAction, stepsOf } from './actions.ts'
import { committedChanges, committedDiff } from './committed.ts'
import { listConfigFiles } from './config-files.ts'
import { gitDiff } from './diff.ts'
import type { OwnStep } from './guard.ts'
import { isFolder } from './process.ts'
import { ReviewService } from './review.ts'
import { gitLog, gitStatus } from './status.ts'
import { checkRemoval, createWorktrees, getGitInfo, listWorktrees, removeWorktree } from './worktrees.ts'

const NO_ANSWER = 'Действие отменено: вы не ответили, доверяете ли папке проекта.'

export interface GitDeps {
  /** Asks the user, where the repository names programs for these steps and he hasn't said yet whether he trusts it. */
  trusts(
    folder: string,
    program: undefined,
    wait: { steps: readonly OwnStep[]; again?: boolean },
  ): Promise<boolean | undefined>
  /** What a worktree alone has, by its paths there, and git doesn't show although somebody has worked on it. */
  hiddenWork(worktree: string): Promise<string[]>
}

/** What pages may read and change in repositories: changes, comments on them, and worktrees. */
export function createGit({ trusts, hiddenWork }: GitDeps) {
  /** Why nothing may begin: who closes the question calls his step off. After a refusal it goes on without programs. */
  const calledOff = async (root: unknown, steps: readonly OwnStep[]) => {
    const folder = textOrEmpty(root)
    const isOpen = isFolder(folder) && (await trusts(folder, undefined, { steps })) === undefined
    return isOpen ? { ok: false as const, error: NO_ANSWER } : undefined
  }
  /** Why a removal may not even be tried. For what git shows it refuses itself. */
  const refusedFor = async (root: string, { path, force }: WorktreeRemoval) => {
    const failure = await calledOff(root, [])
    if (failure) return failure
    const hidden = force ? [] : await hiddenWork(path)
    return hidden.length > 0 ? { ok: false as const, error: sayHidden(hidden) } : undefined
  }
  const reviews = lazy(() => new ReviewService(yeltoPath('code-reviews')))
  return {
    requests: {
      'git:status': (root) => gitStatus(root),
      'git:trust': async (root) =>
        isFolder(root) && (await trusts(root, undefined, { steps: [], again: true })) === true,
      'git:diff': (root, path, side) => gitDiff(root, path, side),
      'git:committed': (root, range) => committedChanges(root, range),
      'git:committedDiff': (root, range, paths) => committedDiff(root, range, paths),
      'git:log': (root, limit) => gitLog(root, limit),
      'git:action': async (request) => {
        const { root, action } = objectOrEmpty(request)
        return (await calledOff(root, stepsOf(action))) ?? gitAction(request)
      },

      'review:list': (root, path) => reviews().list(root, path),
      'review:add': (root, input) => reviews().add(root, input),
      'review:resolve': (root, id, resolved) => reviews().resolve(root, id, resolved),
      'review:feedback': (root, ids) => reviews().feedback(root, ids),

      'git:info': (root) => getGitInfo(root),
      'git:listWorktrees': (root) => listWorktrees(root),
      'git:createWorktrees': async (root, order) => {
        const failure = await calledOff(root, ['worktree'])
        return failure ? { ...failure, created: [] } : createWorktrees(root, order)
      },
      'git:hiddenWork': (path) => hiddenWork(path),
      'git:checkRemoval': async (root, removal) => (await refusedFor(root, removal)) ?? checkRemoval(root, removal),
      'git:removeWorktree': async (root, removal) => (await refusedFor(root, removal)) ?? removeWorktree(root, removal),
      'config:list': (root) => listConfigFiles(root),
    },
  } satisfies Subsystem
}
