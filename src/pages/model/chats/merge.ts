import { applyChatEvent, type ChatEvent, type ChatItem, type ChatViewRecord } from '#shared/programs/chats'

/** Adds to a view made from the journal the events that came while it was read. No two of a chat have the same time. */
export const mergeLoaded = (loaded: ChatViewRecord, buffered: readonly ChatEvent[]): ChatViewRecord =>
  buffered.filter(({ ts }) => ts > loaded.updatedAt).reduce((view, event) => applyChatEvent(view, event), loaded)

const keyOf = ({ kind, id }: ChatItem): string => `${kind} ${id}`

/** What has been streamed into an item that still runs. */
export function streamedOf(item: ChatItem): string | undefined {
  if (item.kind === 'text') return item.final ? undefined : item.text
  if (item.kind === 'thinking') return item.done ? undefined : item.text
  return item.kind === 'tool' && !item.done ? item.output : undefined
}

/** The journal lacks what tools and thoughts have streamed: a chat opened in mid-answer takes them from the view that it had before. */
export function keepStreamed(loaded: ChatViewRecord, before: ChatViewRecord | undefined): ChatViewRecord {
  const turn = loaded.turns.at(-1)
  const streamed = before?.turns.at(-1)
  if (turn?.status !== 'working' || streamed?.id !== turn.id) return loaded
  const items = [...turn.items]
  for (const item of streamed.items) {
    const text = streamedOf(item)
    if (text === undefined) continue
    const place = items.findLastIndex((other) => keyOf(other) === keyOf(item))
    if (place < 0) items.push(item)
    else if (text.length > (streamedOf(items[place]!)?.length ?? Number.POSITIVE_INFINITY)) items[place] = item
  }
  return { ...loaded, turns: loaded.turns.with(-1, { ...turn, items }) }
}
