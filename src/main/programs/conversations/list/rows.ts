import { NO_TITLE } from '#main/programs/sessions'
import {
  type ConversationLink,
  type SessionList,
  type SessionListRow,
  sessionWhen,
} from '#shared/programs/conversations'

const newestFirst = (rows: Iterable<SessionListRow>): SessionListRow[] =>
  [...rows].sort((one, other) => sessionWhen(other) - sessionWhen(one))

const newer = (kept: SessionListRow | undefined, row: SessionListRow): SessionListRow =>
  !kept || sessionWhen(row) > sessionWhen(kept) ? row : kept

/** One row for each conversation, however many programs hold it. */
export function conversationRows(
  rows: readonly SessionListRow[],
  links: ReadonlyMap<string, ConversationLink>,
  labels: ReadonlyMap<string, { title?: string; pinned?: true }>,
): SessionListRow[] {
  const groups = new Map<string, SessionListRow[]>()
  for (const row of rows) groups.set(row.conversationId, [...(groups.get(row.conversationId) ?? []), row])
  return newestFirst(
    [...groups].map(([conversationId, group]) => {
      const link = group[0]?.links && links.get(conversationId)
      const label = labels.get(conversationId)
      const newest = group.reduce(newer)
      const head = group.find(({ provider, id }) => provider === link?.head.provider && id === link.head.sessionId)
      const shown = head ?? newest
      const title = label?.title || link?.title || shown.title
      const isRenamed = title !== shown.title && shown.title !== NO_TITLE
      return {
        ...shown,
        title,
        // The user also looks for it by its first words.
        ...(isRenamed && !shown.preview && { preview: shown.title }),
        mtime: Math.max(...group.map(({ mtime }) => mtime)),
        activity: sessionWhen(newest),
        ...(sessionWhen(newest) > sessionWhen(shown) && { behind: true }),
        ...(label?.pinned && { pinned: true }),
      }
    }),
  )
}

/** The lists of several folders or accounts as one. A conversation that is in two keeps its later row. */
export function mergeSessionLists(lists: readonly (SessionList | undefined)[]): SessionList {
  const parts = lists.filter((list) => list !== undefined)
  const union = <T>(of: (list: SessionList) => T[] | undefined) => [...new Set(parts.flatMap((list) => of(list) ?? []))]
  const most = (count: 'background' | 'unreadable') => Math.max(0, ...parts.map(({ hidden }) => hidden?.[count] ?? 0))
  const rows = new Map<string, SessionListRow>()
  for (const row of parts.flatMap(({ sessions }) => sessions)) {
    rows.set(row.conversationId, newer(rows.get(row.conversationId), row))
  }
  const failed = union((list) => list.failed)
  return {
    exists: parts.some(({ exists }) => exists),
    degraded: parts.some(({ degraded }) => degraded),
    sessions: newestFirst(rows.values()),
    providers: union((list) => list.providers),
    warnings: union((list) => list.warnings),
    hidden: { background: most('background'), unreadable: most('unreadable') },
    ...(failed.length > 0 && { failed }),
    ...(parts.some(({ partial }) => partial) && { partial: true }),
  }
}
