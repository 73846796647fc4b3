import type { Shell } from '#main/window/shell'
import { briefTask, type TaskRecord } from '#shared/team/tasks'

/** Ten tasks at work change many times a second, and nobody reads faster than this. */
const EVERY_MS = 100

/** Tells the pages what has changed, together for a moment. */
export function createAnnouncements(shell: Pick<Shell, 'broadcast'>) {
  const changed = new Map<string, TaskRecord>()

  function send() {
    const tasks = [...changed.values()].map(briefTask)
    changed.clear()
    shell.broadcast('tasks:changed', tasks)
  }

  return {
    task(task: TaskRecord) {
      if (changed.size === 0) setTimeout(send, EVERY_MS).unref()
      changed.set(task.id, task)
    },
    gone(id: string) {
      changed.delete(id)
      shell.broadcast('tasks:gone', [id])
    },
  }
}
