import { gitLine, reflogOf } from '#main/base/git'
import type { MergeCandidate, TaskWorkspace } from '#shared/team/tasks'

const CHOSEN = /^(?:checkout|reset): moving /

/**
 * The subject of a commit in the result that the agent hasn't made but found on a branch, as of a pull request that it was to
 * look at; empty when there is none. What the target branch has on a server comes with the user's next pull anyway.
 */
export async function othersWorkIn(
  { worktree, checkpoint }: TaskWorkspace,
  { sourceCommit, baseCommit, targetBranch }: MergeCandidate,
): Promise<string> {
  const places = await reflogOf(worktree, 'HEAD')
  const made = new Set(places.flatMap(({ commit, said }) => (CHOSEN.test(said) ? [] : [commit])))
  const known = [checkpoint, baseCommit, `--remotes=*/${targetBranch}`]
  const result = (await gitLine(worktree, ['rev-list', sourceCommit, '--not', ...known, '--'])).split('\n')
  const found = places.find(({ commit }) => !made.has(commit) && result.includes(commit))
  return found ? gitLine(worktree, ['log', '-1', '--no-show-signature', '--format=%s', found.commit, '--']) : ''
}
