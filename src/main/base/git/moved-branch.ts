// Tools for stacked commits rebase whatever stands on a commit that the user amends, and take the branches along, also those of
// other worktrees. There the files and the index stay as they were: the next commit takes back what he has just written.
import { commitAt, type Differences, differences, differing, remade } from './commits.ts'
import { reflogOf } from './reflog.ts'
import { branchOf, headOf } from './repository.ts'
import { gitLine, runGit } from './runner.ts'

/** Whether the files had stayed behind, by what has been `changed` since. Whoever moves a branch may also move them. */
async function stayed(worktree: string, stood: string, moved: string, changed: () => Promise<Differences>) {
  const coming = [...(await differences(worktree, stood, moved)).keys()]
  if (coming.length === 0) return false
  const back = await changed()
  return coming.every((path) => back.has(path))
}

/**
 * The worktree's commits since `moved`, with the same files, on the commit where those stood. Nothing where they don't have
 * `first`, or others have it too.
 */
async function putBack(
  worktree: string,
  branch: string,
  head: string,
  first: string,
  [moved, stood]: [string, string],
) {
  const ofOthers = ['--not', `--exclude=${branch}`, '--branches', '--remotes']
  const since = ['rev-list', '--topo-order', '--reverse', '--parents', head, `^${moved}`, ...ofOthers, '--']
  const commits = (await gitLine(worktree, since)).split('\n').map((line) => line.split(' '))
  if (!commits.some(([commit]) => commit === first)) return undefined
  const made = new Map([[moved, stood]])
  for (const [commit = '', ...parents] of commits) {
    const onto = parents.map((parent) => made.get(parent) ?? parent)
    const isSame = onto.every((parent, at) => parent === parents[at])
    if (!isSame) made.set(commit, await remade(worktree, commit, (await commitAt(worktree, commit)).tree, onto))
  }
  return made.get(head)
}

/** Takes the worktree's own branch back to where its files stood, with what was committed there since. */
export async function keepToFiles(worktree: string, branch: string): Promise<void> {
  if ((await branchOf(worktree)) !== branch) return
  const [places, head] = [await reflogOf(worktree, 'HEAD'), await headOf(worktree)]
  const [last] = places
  if (!last || !head) return
  let kept = head
  // Each step of git in the worktree itself is in its journal.
  const staged = () => differing(worktree, 'diff-index', '--cached', head)
  if (last.commit !== head && (await stayed(worktree, last.commit, head, staged))) kept = last.commit
  for (const [at, { from, commit, said }] of places.entries()) {
    const stood = places[at + 1]?.commit
    if (!stood || !from || from === stood || !said.startsWith('commit: ')) continue
    const committed = () => differences(worktree, from, commit)
    // Git may have cleared away what stood there long ago.
    if (!(await stayed(worktree, stood, from, committed).catch(() => false))) continue
    kept = (await putBack(worktree, branch, kept, commit, [from, stood])) ?? kept
  }
  if (kept !== head) await runGit(worktree, ['update-ref', '-m', 'yelto: back to its files', 'HEAD', kept, head])
}
