import { gitLineOrEmpty, tipOf } from '#main/base/git'
import { takenBack, targetOf } from '#main/team/tasks'
import { type TaskChanges, type TaskRecord, type TaskWorkspace, taskIsReadOnly } from '#shared/team/tasks'

/** `before`: the task's earlier copies. */
async function openChanges(workspace: TaskWorkspace, before: TaskWorkspace[]): Promise<TaskChanges | undefined> {
  const { root, branch } = workspace
  const targetBranch = await targetOf(workspace)
  const [baseCommit, sourceCommit] = await Promise.all([tipOf(root, targetBranch), tipOf(root, branch)])
  if (!baseCommit || !sourceCommit) return undefined
  // Else the user's own commit would be among them as it was before he amended it.
  const since = await takenBack(workspace, { baseCommit, sourceCommit, targetBranch }, before).catch(() => undefined)
  const from = since ?? (await gitLineOrEmpty(root, ['merge-base', baseCommit, sourceCommit]))
  return from ? { root, range: { from, to: sourceCommit }, targetBranch, accepted: false } : undefined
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
      return mergedCommit ? acceptedChanges(workspace, mergedCommit) : openChanges(workspace, previousWorkspaces)
    }
    const place = previousChats.indexOf(chatId)
    const earlier = previousWorkspaces[place]
    if (!earlier) continue
    const left = await openChanges(earlier, previousWorkspaces.slice(0, place))
    return left?.range.from === left?.range.to ? undefined : left
  }
  return undefined
}
