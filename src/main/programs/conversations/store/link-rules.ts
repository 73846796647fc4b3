// How a link changes. Each rule answers a new record.
import { stat } from 'node:fs/promises'
import { holdsRecords } from '#main/programs/sessions'
import type { ConversationLink, HandoffRecord, LinkEntry, NativeSession } from '#shared/programs/conversations'
import { entryOf, nativeOf, sameSession } from '../providers.ts'

const HANDOFFS_KEPT = 50

/** A field that is named without a value clears the stored one; a field that is not named keeps it. */
export type EntryPatch = NativeSession & Partial<LinkEntry>

export interface LinkPatch extends Pick<ConversationLink, 'conversationId' | 'lastLaunch' | 'forkedFrom' | 'inChat'> {
  /** `title` and `cwd` are taken only when not empty */
  title?: string
  cwd?: string
  head?: NativeSession
  entry?: EntryPatch
  /** null and the empty text clear the claim */
  paneId?: string | null
  /** is appended */
  handoff?: HandoffRecord
}

function patchedEntries(link: ConversationLink, patch: EntryPatch): LinkEntry[] {
  const stored = entryOf(link, patch)
  const entry: LinkEntry = { state: 'ok', ...stored, ...patch, cwd: patch.cwd ?? stored?.cwd ?? link.cwd }
  return stored ? link.links.map((other) => (other === stored ? entry : other)) : [...link.links, entry]
}

export function patchedLink(stored: ConversationLink | undefined, patch: LinkPatch, now: number): ConversationLink {
  const { conversationId, head, entry, handoff } = patch
  const link: ConversationLink = {
    conversationId,
    title: '',
    cwd: '',
    createdAt: now,
    head: entry ? nativeOf(entry) : { provider: 'generic', sessionId: '' },
    links: [],
    handoffs: [],
    ...stored,
    updatedAt: now,
  }
  if (patch.title) link.title = patch.title
  if (patch.cwd) link.cwd = patch.cwd
  if (head) link.head = nativeOf(head)
  if (patch.lastLaunch) link.lastLaunch = patch.lastLaunch
  if (patch.forkedFrom) link.forkedFrom = patch.forkedFrom
  if (patch.inChat) link.inChat = true
  if (patch.paneId !== undefined) link.paneId = patch.paneId || undefined
  if (entry) link.links = patchedEntries(link, entry)
  if (handoff) link.handoffs = [...link.handoffs, handoff].slice(-HANDOFFS_KEPT)
  return link
}

export function withoutEntries(link: ConversationLink, gone: readonly NativeSession[], now: number): ConversationLink {
  const isGone = (session: NativeSession) => gone.some((other) => sameSession(session, other))
  const links = link.links.filter((entry) => !isGone(entry))
  // The session that was brought up to date last has the most of the conversation.
  const [next] = links.toSorted((one, other) => (other.writtenThrough?.at ?? 0) - (one.writtenThrough?.at ?? 0))
  const head = isGone(link.head) && next ? nativeOf(next) : link.head
  const lastLaunch = link.lastLaunch && isGone(link.lastLaunch) ? undefined : link.lastLaunch
  return { ...link, links, head, lastLaunch, updatedAt: now }
}

export type SeenFile = Required<Pick<LinkEntry, 'lastSeenSize' | 'lastSeenMtime'>>

/** Whether nothing is left in a session's file. One that can't be read now may be sound all the same. */
export const isHollow = async (path: string): Promise<boolean> => !(await holdsRecords(path).catch(() => true))

/** Undefined when the file is as good as gone. */
export async function seeFile(path: string): Promise<SeenFile | undefined> {
  const file = await stat(path).catch(() => undefined)
  if (!file || (await isHollow(path))) return undefined
  return { lastSeenSize: file.size, lastSeenMtime: file.mtimeMs }
}

export function checkedEntry(entry: LinkEntry, seen: SeenFile | undefined): LinkEntry {
  if (!seen) return { ...entry, state: 'missing' }
  const stale = seen.lastSeenSize < (entry.readCursor?.bytes ?? 0) || seen.lastSeenMtime < (entry.lastSeenMtime ?? 0)
  return stale
    ? { ...entry, ...seen, state: 'stale', readCursor: undefined, writtenThrough: undefined }
    : { ...entry, ...seen, state: 'ok' }
}
