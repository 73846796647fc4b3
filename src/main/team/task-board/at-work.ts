import type { Shell } from '#main/window/shell'
import { goesOnByItself, type TaskRecord } from '#shared/team/tasks'

/** Knows what would stop with the application, and tells the pages whether there is anything: they let it end unasked. */
export function createAtWork(shell: Pick<Shell, 'broadcast'>) {
  const titles = new Map<string, string>()
  const isAny = () => titles.size > 0
  function note(id: string, title?: string) {
    const before = isAny()
    if (title === undefined) titles.delete(id)
    else titles.set(id, title)
    if (isAny() !== before) shell.broadcast('tasks:atWorkChanged', isAny())
  }
  return {
    isAny,
    titles: () => [...titles.values()],
    follow: (task: TaskRecord) => note(task.id, goesOnByItself(task) ? task.title : undefined),
    gone: (id: string) => note(id),
  }
}
