import type { ChatMeta } from '#shared/programs/chats'
import { isTaskWorktree } from '#shared/project/git'
import type { Workspace } from '#shared/window/state'

/** Its messages are turns of a task, which has settled all about the agent but its rights. */
export const isTaskChat = ({ cwd, gitBranch }: ChatMeta): boolean => isTaskWorktree(cwd, gitBranch)

/** The workspace that a chat belongs to; a task's chat belongs to that of its project. */
export function workspaceOf(thread: ChatMeta, workspaces: readonly Workspace[]): Workspace | undefined {
  if (thread.workspaceId || !isTaskChat(thread)) return workspaces.find(({ id }) => id === thread.workspaceId)
  const { cwd, chosenFor } = thread
  // Chats of earlier tasks don't know their folder. A task's copy lies beside the project.
  const isHome = ({ root }: Workspace) =>
    root !== '' && (chosenFor ? chosenFor === root : cwd.startsWith(`${root}-worktrees`))
  return workspaces.find((one) => !one.archived && isHome(one)) ?? workspaces.find(isHome)
}
