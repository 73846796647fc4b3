import { gitLine, gitLineOrEmpty, reflogOf } from '#main/base/git'
import type { MergeCandidate, TaskWorkspace } from '#shared/team/tasks'

/** By custom those of the project itself. Others are forks, whose branch of the same name is as much a stranger's as any. */
const OWN_SERVERS = ['origin', 'upstream']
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
  const followed = ['for-each-ref', '--format=%(upstream)', `refs/heads/${targetBranch}`]
  const onServers = OWN_SERVERS.map((server) => `refs/remotes/${server}/${targetBranch}`)
  const known = [checkpoint, baseCommit, await gitLineOrEmpty(worktree, followed), ...onServers].filter(Boolean)
  const list = ['rev-list', '--ignore-missing', sourceCommit, '--not', ...known, '--']
  const result = (await gitLine(worktree, list)).split('\n')
  const found = places.find(({ commit }) => !made.has(commit) && result.includes(commit))
  return found ? gitLine(worktree, ['log', '-1', '--no-show-signature', '--format=%s', found.commit, '--']) : ''
}
