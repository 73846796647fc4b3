import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { nativeOf } from '../providers.ts'
import { isRealMessage } from './message-kinds.ts'
import { readNative } from './native.ts'
import { recognise } from './recognise.ts'
import type { Run } from './run.ts'

/** By the size that the check of the links has just seen. */
export const fileGrew = ({ lastSeenSize = 0, readCursor }: LinkEntry): boolean =>
  lastSeenSize > (readCursor?.bytes ?? 0)

/**
 * Whether the conversation went on in the session since we last read or wrote it. A larger file does not prove that:
 * the programs add service lines whenever a session is opened. And a session that is no file has no size.
 */
export async function wentOn(run: Run, link: ConversationLink, entry: LinkEntry): Promise<boolean> {
  if (entry.path && entry.readCursor && !fileGrew(entry)) return false
  const { messages, cursor } = await readNative(run, link, entry, { keepRaw: false })
  const { deliveredHash } = await run.sidecars.readSidecarMeta(link.conversationId)
  const { known } = await recognise(messages, entry, deliveredHash)
  if (known === undefined || messages.slice(known).some(isRealMessage)) return true
  await run.links.upsertLink({ conversationId: link.conversationId, entry: { ...nativeOf(entry), readCursor: cursor } })
  return false
}

/**
 * What may be done with a session that is to get more of the conversation. One that cannot be read may hold anything,
 * so it is left alone, and a new one takes its place.
 */
export async function checkTarget(run: Run, link: ConversationLink, entry: LinkEntry) {
  const { canRead } = run.adapters.adapterFor(entry.provider).caps
  if (!canRead || !entry.writtenThrough || entry.state !== 'ok') return { entry, advanced: false }
  try {
    return { entry, advanced: await wentOn(run, link, entry) }
  } catch (error) {
    console.warn(`[session] сессия ${entry.provider} ${entry.sessionId} не читается, будет создана новая:`, error)
    return { entry: { ...entry, state: 'missing' } satisfies LinkEntry, advanced: false }
  }
}
