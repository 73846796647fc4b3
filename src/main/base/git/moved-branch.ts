// Tools for stacked commits rebase whatever stands on a commit that the user amends, and take the branches along, also those of
// other worktrees. There the files and the index stay as they were: the next commit would take back what he has just written.
import { differences, differing } from './commits.ts'
import { reflogOf } from './reflog.ts'
import { branchOf, headOf } from './repository.ts'
import { runGit } from './runner.ts'

/** Takes the worktree's own branch back to where its files stand, unless whoever has moved it has moved them too. */
export async function keepToFiles(worktree: string, branch: string): Promise<void> {
  if ((await branchOf(worktree)) !== branch) return
  const [[stood], head] = [await reflogOf(worktree, 'HEAD'), await headOf(worktree)]
  // Each step of git in the worktree itself is in its journal.
  if (!stood || !head || stood.commit === head) return
  const moved = [...(await differences(worktree, stood.commit, head)).keys()]
  const staged = await differing(worktree, 'diff-index', '--cached', head)
  if (moved.length === 0 || !moved.every((path) => staged.has(path))) return
  await runGit(worktree, ['update-ref', '-m', 'yelto: back to its files', 'HEAD', stood.commit, head])
}
