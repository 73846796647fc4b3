import { realpath } from 'node:fs/promises'
import { SESSION_STORES } from '#main/programs/sessions'
import { pathKey } from '#shared/platform'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { nativeOf } from '../providers.ts'
import { isRealMessage } from './message-kinds.ts'
import { ctxForEntry } from './native.ts'
import { readKnown } from './read-known.ts'
import type { Run } from './run.ts'

/** By the size that the check of the links has just seen. */
export const fileGrew = ({ lastSeenSize = 0, readCursor }: LinkEntry): boolean =>
  lastSeenSize > (readCursor?.bytes ?? 0)

/**
 * Whether the conversation went on in the session since we last read or wrote it. A larger file does not prove that:
 * the programs add service lines whenever a session is opened. And a session that is no file has no size. If it had to be
 * read, its own folder is told too, and whether it takes more now.
 */
async function readGrowth(run: Run, link: ConversationLink, entry: LinkEntry) {
  if (entry.path && entry.readCursor && !fileGrew(entry)) return { advanced: false }
  const { deliveredHash: delivered, count } = await run.sidecars.readSidecarMeta(link.conversationId)
  const stored = { delivered, isEmpty: count === 0 }
  const { session, messages, known, cursor, takesNoMore } = await readKnown(run, link, entry, stored, {
    keepRaw: false,
  })
  const folder = session.meta.cwd
  if (known === undefined || messages.slice(known).some(isRealMessage)) return { advanced: true, folder, takesNoMore }
  await run.links.upsertLink({ conversationId: link.conversationId, entry: { ...nativeOf(entry), readCursor: cursor } })
  return { advanced: false, folder, takesNoMore }
}

export const wentOn = async (run: Run, link: ConversationLink, entry: LinkEntry): Promise<boolean> =>
  (await readGrowth(run, link, entry)).advanced

/** Whether the program can add to the session. */
export const takesMore = async (run: Run, link: ConversationLink, entry: LinkEntry): Promise<boolean> =>
  (await run.adapters.adapterFor(entry.provider).appends?.(ctxForEntry(run, link, entry))) ?? true

/** A program may tell the folder behind a link by which the user has opened it. */
const realKey = async (folder: string): Promise<string> => pathKey(await realpath(folder).catch(() => folder))

/**
 * What may be done with a session that is to get more of the conversation. One that cannot be read may hold anything,
 * so it is left alone, and a new one takes its place.
 */
export async function checkTarget(run: Run, link: ConversationLink, entry: LinkEntry) {
  const { canRead } = run.adapters.adapterFor(entry.provider).caps
  if (!canRead || !entry.writtenThrough || entry.state !== 'ok') return { entry, advanced: false }
  try {
    const { advanced, folder, takesNoMore } = await readGrowth(run, link, entry)
    // The pane may have got its own copy of the project since, and such a session would not go there with it.
    const cwd = run.req.cwd || folder
    const isBound = SESSION_STORES[entry.provider].keepsFolder && cwd && folder
    if (isBound && (await realKey(cwd)) !== (await realKey(folder)))
      return { entry: { ...entry, cwd, state: 'missing' } as const, advanced }
    const goesOn = !takesNoMore && (await takesMore(run, link, entry))
    return { entry: goesOn ? entry : ({ ...entry, state: 'missing' } as const), advanced }
  } catch (error) {
    console.warn(`[session] сессия ${entry.provider} ${entry.sessionId} не читается, будет создана новая:`, error)
    return { entry: { ...entry, state: 'missing' } satisfies LinkEntry, advanced: false }
  }
}
