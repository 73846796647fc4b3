import type { Shell } from '#main/window/shell'
import { isBusy, type TaskRecord } from '#shared/team/tasks'

/** Knows what would stop with the application, and tells the pages whether there is anything: they let it end unasked. */
export function createAtWork(shell: Pick<Shell, 'broadcast'>) {
  const titles = new Map<string, string>()
  const isAny = () => titles.size > 0
  return {
    isAny,
    titles: () => [...titles.values()],
    follow({ id, title, status }: TaskRecord) {
      const before = isAny()
      if (isBusy(status)) titles.set(id, title)
      else titles.delete(id)
      if (isAny() !== before) shell.broadcast('tasks:atWorkChanged', isAny())
    },
  }
}
