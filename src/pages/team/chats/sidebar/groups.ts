import type { ChatMeta } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'
import { isTaskChat, workspaceOf } from '../task-chats.ts'

interface ThreadGroup {
  key: string
  title: string
  workspace?: Workspace
  threads: ChatMeta[]
  /** Those of tasks: each task makes several, and the user seldom looks for one here. */
  ofTasks: ChatMeta[]
}

const emptyGroup = (key: string, title: string, workspace?: Workspace): ThreadGroup => ({
  key,
  title,
  workspace,
  threads: [],
  ofTasks: [],
})

export const newestFirst = (threads: readonly ChatMeta[]): ChatMeta[] =>
  threads.toSorted((a, b) => b.updatedAt - a.updatedAt)

export function groupThreads(threads: readonly ChatMeta[], workspaces: readonly Workspace[]): ThreadGroup[] {
  const pinned = emptyGroup('pinned', 'Закреплённые')
  const other = emptyGroup('other', 'Другие чаты')
  const homes = new Map(
    workspaces
      .filter(({ archived }) => !archived)
      .map((workspace) => [workspace.id, emptyGroup(`ws:${workspace.id}`, workspace.name, workspace)]),
  )
  for (const thread of newestFirst(threads)) {
    const group = thread.pinned ? pinned : (homes.get(workspaceOf(thread, workspaces)?.id ?? '') ?? other)
    const isPutAway = !thread.pinned && isTaskChat(thread) && thread.status !== 'needs_you'
    group[isPutAway ? 'ofTasks' : 'threads'].push(thread)
  }
  return [pinned, ...homes.values(), other].filter(({ threads, ofTasks }) => threads.length + ofTasks.length > 0)
}
