import type { ChatManager } from '#main/programs/chats'
import { type TaskRecord, taskIsReadOnly } from '#shared/team/tasks'

/** What the user has chosen last for the task's agent, in the chat of an earlier mode. An analysis has no such choice. */
function chosenRights({ previousChats = [] }: TaskRecord, chats: Pick<ChatManager, 'get'>): string | undefined {
  const last = previousChats.map((id) => chats.get(id)).findLast((chat) => chat && !chat.readOnly)
  if (!last) return undefined
  const { permissionMode, modeBeforePlan } = last
  return (permissionMode === 'plan' ? modeBeforePlan : permissionMode) ?? 'default'
}

/** The chat in which the agent of a task works. `chats` are those of the process that has the task. */
export function taskChat(task: TaskRecord, chats: Pick<ChatManager, 'get'>): Parameters<ChatManager['create']>[0] {
  const { workspace, folder, title, engine, model, mode, permissionMode = 'default' } = task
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
    permissionMode: readOnly ? 'plan' : (chosenRights(task, chats) ?? permissionMode),
  }
}
