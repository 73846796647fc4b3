import type { ChatItem } from '#shared/programs/chats'

export type ItemGroup = { kind: 'tools'; items: ChatItem<'tool'>[] } | { kind: 'item'; item: ChatItem }

/** A run is folded when at least so many of its tools disappear. */
const LEAST_FOLDED = 3

/** Folds the runs of finished tools that are long enough, all but their last one. */
export function groupItems(items: readonly ChatItem[]): ItemGroup[] {
  const groups: ItemGroup[] = []
  let run: ChatItem<'tool'>[] = []
  function closeRun() {
    if (run.length > LEAST_FOLDED) groups.push({ kind: 'tools', items: run.splice(0, run.length - 1) })
    for (const item of run) groups.push({ kind: 'item', item })
    run = []
  }
  for (const item of items) {
    if (item.kind === 'tool' && item.done) run.push(item)
    else {
      closeRun()
      groups.push({ kind: 'item', item })
    }
  }
  closeRun()
  return groups
}
