import type { ChatMeta } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'

interface ThreadGroup {
  key: string
  title: string
  workspace?: Workspace
  threads: ChatMeta[]
}

export const newestFirst = (threads: readonly ChatMeta[]): ChatMeta[] =>
  threads.toSorted((a, b) => b.updatedAt - a.updatedAt)

export function groupThreads(threads: readonly ChatMeta[], workspaces: readonly Workspace[]): ThreadGroup[] {
  const pinned: ThreadGroup = { key: 'pinned', title: 'Закреплённые', threads: [] }
  const other: ThreadGroup = { key: 'other', title: 'Другие чаты', threads: [] }
  const homes = workspaces
    .filter(({ archived }) => !archived)
    .map((workspace): ThreadGroup => ({ key: `ws:${workspace.id}`, title: workspace.name, workspace, threads: [] }))
  for (const thread of newestFirst(threads)) {
    const group = thread.pinned ? pinned : (homes.find(({ key }) => key === `ws:${thread.workspaceId}`) ?? other)
    group.threads.push(thread)
  }
  return [pinned, ...homes, other].filter((group) => group.threads.length > 0)
}
