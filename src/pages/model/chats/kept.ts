import type { ChatItem, ChatTurn, ChatViewRecord } from '#shared/programs/chats'
import { streamedOf } from './merge.ts'

/** How much of a chat a page keeps. The journal has the rest. */
export interface Limit {
  turns: number
  /** An agent may work for hours in one turn, and read whole files in it. */
  characters: number
}

/** What an item takes without its texts. */
const ITEM_SIZE = 100

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  if (typeof value !== 'object' || value === null) return 0
  return Object.values(value).reduce((size: number, part) => size + sizeOf(part), ITEM_SIZE)
}

/** Turns and items are never changed in place, and an event changes few of them. */
const sizes = new WeakMap<ChatTurn | ChatItem, number>()

const measuredOnce =
  <Part extends ChatTurn | ChatItem>(measure: (part: Part) => number) =>
  (part: Part): number => {
    const size = sizes.get(part) ?? measure(part)
    sizes.set(part, size)
    return size
  }

const sizeOfItem = measuredOnce<ChatItem>(sizeOf)
const sizeOfTurn = measuredOnce<ChatTurn>(({ items, ...rest }) =>
  items.reduce((size, item) => size + sizeOfItem(item), sizeOf(rest)),
)

/** Later events still belong to the item. */
const isOpen = (item: ChatItem) => (item.kind === 'permission' ? !item.resolved : streamedOf(item) !== undefined)

function newestItems({ items, status }: ChatTurn, room: number): ChatItem[] {
  let left = room
  const kept = items.toReversed().filter((item) => {
    const fits = left > 0
    left -= sizeOfItem(item)
    return fits || (status === 'working' && isOpen(item))
  })
  return kept.reverse()
}

/** The end of a chat; the same view when it is within the limit. */
export function endOf(view: ChatViewRecord, { turns: most, characters }: Limit): ChatViewRecord {
  const newest = view.turns.length > most ? view.turns.slice(-most) : view.turns
  const size = newest.reduce((sum, turn) => sum + sizeOfTurn(turn), 0)
  if (size <= characters) return newest === view.turns ? view : { ...view, turns: newest }
  // Half of it, or every further event would cut again.
  let left = characters / 2
  const turns: ChatTurn[] = []
  for (const turn of newest.toReversed()) {
    const room = left
    left -= sizeOfTurn(turn)
    turns.unshift(left < 0 ? { ...turn, items: newestItems(turn, room) } : turn)
    if (left < 0) break
  }
  return { ...view, turns }
}
