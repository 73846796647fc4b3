import { newConversationId } from '#shared/programs/canon'
import type { ConversationLink, NativeSession } from '#shared/programs/conversations'
import { entryOf, nativeOf, sameSession } from '../providers.ts'
import { type Locate, lookedFor } from './gone-files.ts'
import { checkedEntry, type LinkPatch, patchedLink, seeFile, withoutEntries } from './link-rules.ts'
import { createLinksFile, type LinkTable } from './links-file.ts'
import type { Sidecars } from './sidecar.ts'

/** A file that has been gone for so long is not coming back from a detached disk. */
const GONE_MS = 30 * 86_400_000

interface ForkRequest {
  conversationId: string
  move: readonly NativeSession[]
  atMsgId: string
  title?: string
}

export interface FoundPath extends NativeSession {
  conversationId: string
  path: string
}

interface ClaimRequest extends Partial<NativeSession> {
  conversationId: string
  paneId: string
}

interface Upkeep {
  isWanted(link: ConversationLink): boolean
  locate: Locate
}

type ClaimResult =
  { ok: true } | { ok: false; message: string; heldBy: { paneId: string; conversationId: string; title: string } }

const newestFirst = (table: LinkTable): ConversationLink[] =>
  [...table.values()].sort((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0))

const conflicts = (link: ConversationLink, { conversationId, sessionId, provider }: ClaimRequest): boolean =>
  link.conversationId === conversationId ||
  link.links.some((entry) => entry.sessionId === sessionId && (!provider || entry.provider === provider))

/**
 * Which sessions hold which conversation, and which pane does. No operation waits between reading a link and
 * replacing it, so those that run side by side lose nothing of each other.
 */
export function createLinks(sessionsDir: string, sidecars: Pick<Sidecars, 'deleteSidecar' | 'sweepTranscripts'>) {
  const { loadLinks, saveLinks, flushLinks } = createLinksFile(sessionsDir)

  function put(table: LinkTable, link: ConversationLink): ConversationLink {
    table.set(link.conversationId, link)
    saveLinks(table)
    return link
  }
  const upsert = (table: LinkTable, patch: LinkPatch) =>
    put(table, patchedLink(table.get(patch.conversationId), patch, Date.now()))

  async function forget(table: LinkTable, conversationIds: readonly string[]) {
    for (const id of conversationIds) table.delete(id)
    saveLinks(table)
    await Promise.all(conversationIds.map(sidecars.deleteSidecar))
    await flushLinks()
  }

  return {
    flushLinks,
    getLink: async (conversationId: string) => (await loadLinks()).get(conversationId) ?? null,
    listLinks: async () => newestFirst(await loadLinks()),
    findByNativeSession: async (session: NativeSession) =>
      [...(await loadLinks()).values()].find((link) => entryOf(link, session)) ?? null,
    upsertLink: async (patch: LinkPatch) => upsert(await loadLinks(), patch),

    /** Gives a path to entries that have none. That does not count as a change of their conversations. */
    async backfillEntryPaths(found: readonly FoundPath[]): Promise<void> {
      const table = await loadLinks()
      for (const { conversationId, path, ...session } of found) {
        const link = table.get(conversationId)
        const entry = entryOf(link, session)
        if (!link || !entry || entry.path) continue
        put(table, { ...link, links: link.links.map((other) => (other === entry ? { ...entry, path } : other)) })
      }
    },

    async removeLinkEntry(conversationId: string, session: NativeSession): Promise<void> {
      const table = await loadLinks()
      const link = table.get(conversationId)
      if (link && entryOf(link, session)) put(table, withoutEntries(link, [session], Date.now()))
    },

    /** Looks at the files of the conversation's sessions. */
    async verifyLinks(conversationId: string): Promise<ConversationLink | null> {
      const table = await loadLinks()
      const paths = table.get(conversationId)?.links.flatMap(({ path }) => path || []) ?? []
      const seen = new Map(await Promise.all(paths.map(async (path) => [path, await seeFile(path)] as const)))
      const link = table.get(conversationId)
      if (!link) return null
      const links = link.links.map((entry) =>
        entry.path && seen.has(entry.path) ? checkedEntry(entry, seen.get(entry.path)) : entry,
      )
      return put(table, { ...link, links, updatedAt: Date.now() })
    },

    /** Moves sessions into a conversation of their own; null when there is none to move. */
    async forkConversation({ conversationId, move, atMsgId, title }: ForkRequest): Promise<ConversationLink | null> {
      const table = await loadLinks()
      const source = table.get(conversationId)
      const moved = source?.links.filter((entry) => move.some((other) => sameSession(entry, other))) ?? []
      if (!source || !moved[0]) return null
      const now = Date.now()
      put(table, withoutEntries(source, moved, now))
      return put(table, {
        conversationId: newConversationId(),
        title: title ?? source.title,
        cwd: source.cwd,
        createdAt: now,
        updatedAt: now,
        head: nativeOf(moved[0]),
        links: moved.map((entry) => ({ ...entry, state: 'ok' })),
        handoffs: [],
        forkedFrom: { conversationId, atMsgId },
        ...(source.inChat && { inChat: true }),
      })
    },

    /** The programs' sessions and the conversation's label stay. */
    async forgetConversation(conversationId: string): Promise<void> {
      const table = await loadLinks()
      if (table.has(conversationId)) await forget(table, [conversationId])
    },

    /**
     * Looks at all files. Drops the sessions whose files have long been gone, and the conversations that have long had
     * none. `isWanted`: our copy may be all that is left of a conversation, and a pane can still go on with it.
     */
    async gcLinks({ isWanted, locate }: Upkeep, now = Date.now()): Promise<{ entries: number; conversations: number }> {
      const table = await loadLinks()
      const cutOff = now - GONE_MS
      const empty: string[] = []
      let entries = 0
      for (const link of [...table.values()]) {
        if (isWanted(link)) continue
        const { conversationId } = link
        const looked = await Promise.all(link.links.map((entry) => lookedFor(entry, locate, now, cutOff))).catch(
          (error: unknown) => {
            console.error(`[conversations] сессии беседы ${conversationId} не проверены:`, error)
            return undefined
          },
        )
        // Whatever has changed meanwhile is in use.
        if (!looked || table.get(conversationId) !== link) continue
        const gone = looked.filter(({ missingSince = now }) => missingSince < cutOff)
        entries += gone.length
        if (gone.length > 0) put(table, withoutEntries({ ...link, links: looked }, gone, now))
        else if (looked.some((entry, at) => entry !== link.links[at])) put(table, { ...link, links: looked })
        else if (looked.length === 0 && (link.updatedAt ?? 0) < cutOff) empty.push(conversationId)
      }
      if (entries + empty.length > 0) await forget(table, empty)
      await sidecars.sweepTranscripts((conversationId) => table.has(conversationId), cutOff)
      return { entries, conversations: empty.length }
    },

    /** A conversation is open in at most one live pane. Without `assign` it only asks whether the pane could have it. */
    async claimSession(
      request: ClaimRequest,
      isPaneAlive: (paneId: string) => boolean,
      { assign = true } = {},
    ): Promise<ClaimResult> {
      const table = await loadLinks()
      for (const link of newestFirst(table)) {
        const { paneId, conversationId, title } = link
        if (!paneId || paneId === request.paneId || !conflicts(link, request)) continue
        if (isPaneAlive(paneId)) {
          const message = `Эта беседа уже открыта в панели «${title || 'без названия'}»: продолжайте в ней или закройте её там.`
          return { ok: false, message, heldBy: { paneId, conversationId, title } }
        }
        upsert(table, { conversationId, paneId: null })
      }
      if (assign) upsert(table, { conversationId: request.conversationId, paneId: request.paneId })
      return { ok: true }
    },

    async releaseSession(conversationId: string, paneId: string): Promise<void> {
      const table = await loadLinks()
      if (table.get(conversationId)?.paneId !== paneId) return
      upsert(table, { conversationId, paneId: null })
    },
  }
}

export type Links = ReturnType<typeof createLinks>
