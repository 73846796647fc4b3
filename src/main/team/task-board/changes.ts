import { gitLineOrEmpty } from '#main/base/git'
import { type TaskChanges, type TaskRecord, type TaskWorkspace, taskIsReadOnly } from '#shared/team/tasks'

async function openChanges({ root, branch, targetBranch }: TaskWorkspace): Promise<TaskChanges | undefined> {
  const [from, to] = await Promise.all([
    gitLineOrEmpty(root, ['merge-base', `refs/heads/${targetBranch}`, `refs/heads/${branch}`]),
    gitLineOrEmpty(root, ['rev-parse', '-q', '--verify', `refs/heads/${branch}`]),
  ])
  return from && to ? { root, range: { from, to }, targetBranch, accepted: false } : undefined
}

/** The merge itself shows them: by now the target branch may have moved on, and the task's may be gone. */
async function acceptedChanges({ root, branch, targetBranch }: TaskWorkspace, merged: string): Promise<TaskChanges> {
  const ask = (...args: string[]) => gitLineOrEmpty(root, args)
  const [before, head] = await Promise.all([
    ask('rev-parse', '-q', '--verify', `${merged}^1`),
    ask('rev-parse', '-q', '--verify', `refs/heads/${branch}`),
  ])
  // Without a commit of the task there was nothing to merge, and the commit is one that the project had already.
  const isNothing = !before || (head && (await ask('merge-base', head, before)) === head)
  return { root, range: { from: isNothing ? merged : before, to: merged }, targetBranch, accepted: true }
}

/**
 * What the task in whose chat the user is brings into the project. A task of several modes has had several chats, and an
 * analysis brings nothing.
 */
export async function changesIn(chatId: string, tasks: readonly TaskRecord[]): Promise<TaskChanges | undefined> {
  for (const task of tasks) {
    const { chatId: present, mode, workspace, mergedCommit, previousChats = [], previousWorkspaces = [] } = task
    if (present === chatId && workspace) {
      if (taskIsReadOnly(mode)) return undefined
      return mergedCommit ? acceptedChanges(workspace, mergedCommit) : openChanges(workspace)
    }
    const earlier = previousWorkspaces[previousChats.indexOf(chatId)]
    if (!earlier) continue
    const left = await openChanges(earlier)
    return left?.range.from === left?.range.to ? undefined : left
  }
  return undefined
}
