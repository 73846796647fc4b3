import type { ChatEvent } from './events.ts'
import type { ChatItem, ChatItemKind } from './view.ts'

// What an event does to the items of its turn. Each rule gives the same list back when it changes nothing.

/** A view keeps only the end of these texts, so that a chatty program cannot fill a page's memory. */
export const TOOL_OUTPUT_CAP = 64_000
export const THINKING_CAP = 8000

/** Puts what `change` makes of the item in its place, or at the end when there was none. */
export function withItem<Kind extends ChatItemKind>(
  items: ChatItem[],
  kind: Kind,
  id: string,
  change: (item: ChatItem<Kind> | undefined) => ChatItem | undefined,
): ChatItem[] {
  const index = items.findLastIndex((item) => item.id === id && item.kind === kind)
  const old = items[index]
  const next = change(old as ChatItem<Kind> | undefined)
  if (!next || next === old) return items
  return old ? items.with(index, next) : [...items, next]
}

export const withText = (items: ChatItem[], { type, msgId: id, text }: ChatEvent<'text.delta' | 'text.final'>) =>
  withItem(items, 'text', id, (item) =>
    item && type === 'text.delta'
      ? { ...item, text: item.text + text }
      : { kind: 'text', id, text, final: type === 'text.final' },
  )

export const withThinking = (items: ChatItem[], { msgId: id, ts, done, durationMs, ...event }: ChatEvent<'thinking'>) =>
  withItem(items, 'thinking', id, (item) => {
    const text = ((item?.text ?? '') + (event.text ?? '')).slice(-THINKING_CAP)
    if (!item) return { kind: 'thinking', id, text, done, durationMs: durationMs ?? 0, startedAt: ts }
    return done
      ? { ...item, text, done, durationMs: durationMs ?? Math.max(0, ts - item.startedAt) }
      : { ...item, text }
  })

export const withToolStart = (items: ChatItem[], { toolId: id, name, verb, arg, input, ts }: ChatEvent<'tool.start'>) =>
  withItem(
    items,
    'tool',
    id,
    (item) => item ?? { kind: 'tool', id, name, verb, arg, input, output: '', done: false, startedAt: ts },
  )

export const withToolOutput = (items: ChatItem[], { toolId, text }: ChatEvent<'tool.output'>) =>
  withItem(items, 'tool', toolId, (item) => item && { ...item, output: (item.output + text).slice(-TOOL_OUTPUT_CAP) })

export const withToolFinish = (items: ChatItem[], { toolId: id, ok, ts, ...event }: ChatEvent<'tool.finish'>) =>
  withItem(items, 'tool', id, (item) => {
    const result = event.text ?? ''
    const streamed = item?.output ?? ''
    // A result may be only a summary of what was streamed, and must not take its place then.
    const isFuller = result.length > streamed.length && result.includes(streamed)
    return {
      ...(item ?? { kind: 'tool', id, name: '', verb: '', arg: '', startedAt: ts - (event.durationMs ?? 0) }),
      output: isFuller ? result.slice(-TOOL_OUTPUT_CAP) : streamed,
      done: true,
      ok,
      diffStat: event.diffStat ?? item?.diffStat,
      endedAt: ts,
    }
  })

export function withRequest(items: ChatItem[], event: ChatEvent<'permission.request'>): ChatItem[] {
  const { requestId: id, kind, toolId, toolName, title, detail, input, questions, suggestions, plan } = event
  const subject = { toolId, toolName, title, detail, input, questions, suggestions, plan }
  return withItem(
    items,
    'permission',
    id,
    (item) => item ?? { kind: 'permission', id, permKind: kind, ...subject, planFilePath: event.planFilePath },
  )
}
