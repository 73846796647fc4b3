import type { ChatItem } from '#shared/chat'

export type ItemGroup = { kind: 'tools'; items: ChatItem<'tool'>[] } | { kind: 'item'; item: ChatItem }

/** Folds the runs of finished tools that are long enough, all but their last ones. */
export function groupItems(items: readonly ChatItem[], keepLast = 1, minFold = 3): ItemGroup[] {
  const groups: ItemGroup[] = []
  let run: ChatItem<'tool'>[] = []
  function closeRun() {
    if (run.length >= minFold + keepLast) groups.push({ kind: 'tools', items: run.splice(0, run.length - keepLast) })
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
