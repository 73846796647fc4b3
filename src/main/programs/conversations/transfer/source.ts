// Where a request's conversation is to be read from.
import { existsSync } from 'node:fs'
import { SESSION_STORES } from '#main/programs/sessions'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { entryOf, headEntryOf, nativeOf } from '../providers.ts'
import { type LinkPatch, patchedLink, seeFile } from '../store/link-rules.ts'
import { checkTarget } from './growth.ts'
import { checkedLink, pathOf, SOURCE_DAMAGED } from './native.ts'
import type { Run } from './run.ts'

/** A session that the request names is where the conversation goes on, also when it has had another head. */
function sourcePatch({ conversationId, req }: Run): LinkPatch {
  const { from, inChat, isLost } = req
  const cwd = req.cwd || from?.cwd
  if (!from) return { conversationId, cwd }
  const { path, home, accountId } = from
  const state = isLost ? 'missing' : 'ok'
  const entry = { ...nativeOf(from), path, home, accountId, cwd: from.cwd || req.cwd || '', state } as const
  return { conversationId, cwd, head: from, entry, inChat }
}

/** The request's link, made when there is none, with its files looked at afresh. */
export async function ensureConversation(run: Run, paneId?: string): Promise<ConversationLink> {
  const { links, conversationId } = run
  const stored = await links.getLink(conversationId)
  const link = stored && !run.req.from ? stored : await links.upsertLink({ ...sourcePatch(run), paneId })
  return (await checkedLink(run)) ?? link
}

/** The link as a hand-off would leave it before it reads; nothing is stored. */
export async function virtualLink(run: Run): Promise<ConversationLink> {
  const stored = await run.links.getLink(run.conversationId)
  return stored && !run.req.from ? stored : patchedLink(stored ?? undefined, sourcePatch(run), Date.now())
}

/**
 * The link's head. Nothing comes back from a program whose sessions cannot be read, so a conversation that leaves it
 * for `target` goes on from the session that it came from.
 */
export function sourceEntry(run: Run, link: ConversationLink, target?: ProviderId): LinkEntry | undefined {
  const head = headEntryOf(link)
  if (!head || head.provider === target || run.adapters.adapterFor(head.provider).caps.canRead) return head
  const cameFrom = link.handoffs.at(-1)?.from
  return (cameFrom && entryOf(link, cameFrom)) ?? head
}

/**
 * A pane may have gone on in an earlier session of its conversation: it was resumed there, or never restarted after a
 * hand-off. What the user hands on is what he said in that pane, also while that sleeps.
 */
export async function requestedSource(run: Run, link: ConversationLink, target?: ProviderId) {
  const head = sourceEntry(run, link, target)
  const { from, inPane = from ? undefined : link.lastLaunch } = run.req
  const shown = inPane && entryOf(link, inPane)
  if (!shown || shown === head || shown.provider === target) return head
  // A plan has not looked at the files.
  const seen = { ...shown, ...(shown.path && (await seeFile(shown.path))) }
  return (await checkTarget(run, link, seen)).advanced ? seen : head
}

/** For a conversation that leaves a program whose sessions cannot be read by way of the session before it. */
export const leftUnread = (link: ConversationLink, source: LinkEntry): string[] => {
  const head = headEntryOf(link)
  const unread = head && head !== source && !SESSION_STORES[head.provider].adapter.caps.canRead
  return unread ? ['сказанное в прежней программе не перенесено: её беседы нельзя прочитать'] : []
}

export const NO_SOURCE = 'У этой беседы нет исходной сессии CLI.'
/** Why there is nothing to read, for the user. */
export async function whyLost(run: Run, link: ConversationLink, entry: LinkEntry): Promise<string> {
  const path = await pathOf(run, link, entry)
  return path && existsSync(path) ? SOURCE_DAMAGED : 'Файл исходной сессии не найден на диске.'
}
