import type { ChatManager } from '#main/programs/chats'
import { type TaskRecord, taskIsReadOnly } from '#shared/team/tasks'

/** The chat in which the agent of a task works. */
export function taskChat({
  workspace,
  folder,
  title,
  engine,
  model,
  mode,
  permissionMode = 'default',
}: TaskRecord): Parameters<ChatManager['create']>[0] {
  const readOnly = taskIsReadOnly(mode)
  return {
    kind: 'thread',
    cwd: workspace?.worktree,
    chosenFor: folder,
    title,
    engine,
    model,
    gitBranch: workspace?.branch,
    readOnly,
    permissionMode: readOnly ? 'plan' : permissionMode,
  }
}
