import { yeltoPath } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import { gitAction } from './actions.ts'
import { listConfigFiles } from './config-files.ts'
import { gitDiff } from './diff.ts'
import { ReviewService } from './review.ts'
import { gitLog, gitStatus } from './status.ts'
import { createWorktrees, getGitInfo, listWorktrees, removeWorktree } from './worktrees.ts'

/** What pages may read and change in repositories: changes, comments on them, and worktrees. */
export function createGit() {
  const reviews = lazy(() => new ReviewService(yeltoPath('code-reviews')))
  return {
    requests: {
      'git:status': (root) => gitStatus(root),
      'git:diff': (root, path, side) => gitDiff(root, path, side),
      'git:log': (root, limit) => gitLog(root, limit),
      'git:action': (request) => gitAction(request),

      'review:list': (root, path) => reviews().list(root, path),
      'review:add': (root, input) => reviews().add(root, input),
      'review:resolve': (root, id, resolved) => reviews().resolve(root, id, resolved),
      'review:feedback': (root, ids) => reviews().feedback(root, ids),

      'git:info': (root) => getGitInfo(root),
      'git:listWorktrees': (root) => listWorktrees(root),
      'git:createWorktrees': (root, order) => createWorktrees(root, order),
      'git:removeWorktree': (root, removal) => removeWorktree(root, removal),
      'config:list': (root) => listConfigFiles(root),
    },
  } satisfies Subsystem
}
