// The way from a link's entry to its program's session.
import { existsSync } from 'node:fs'
import { profileEnv } from '#main/base/platform'
import { type AdapterContext, type ReadOptions, SESSION_STORES } from '#main/programs/sessions'
import { stripHandoffs } from '#shared/programs/canon'
import type { ConversationLink, LinkEntry } from '#shared/programs/conversations'
import { inItsHome, nativeOf } from '../providers.ts'
import { isHollow } from '../store/link-rules.ts'
import type { Run } from './run.ts'

export const SOURCE_DAMAGED = 'Файл исходной сессии повреждён: в нём не осталось ни одной записи.'

export function ctxForEntry({ adapters, cfg, req }: Run, link: ConversationLink, entry: LinkEntry): AdapterContext {
  // The request names the store that the conversation goes into. A session that exists and names none is in the usual one.
  const inUsualStore = entry.sessionId && SESSION_STORES[entry.provider].homeVariable
  const ctx = adapters.contextFor(entry.provider, {
    cwd: entry.cwd || link.cwd,
    env: inUsualStore ? profileEnv() : req.env,
    accountId: entry.accountId ?? req.accountId,
    // A program without a store of its own is whatever the pane runs.
    cmds: { ...cfg.cmds, ...req.providerCommands, ...(req.customCommand && { generic: req.customCommand }) },
  })
  return inItsHome(entry, ctx)
}

/** Looks for the session's file, whatever path the entry remembers. */
export async function locatePath(run: Run, link: ConversationLink, entry: LinkEntry): Promise<string | undefined> {
  const { locate } = run.adapters.adapterFor(entry.provider)
  if (!entry.sessionId) return undefined
  // Programs that cannot locate have no files. After a failure the adapter looks for the file itself.
  return locate?.(entry.sessionId, ctxForEntry(run, link, entry)).catch(() => undefined)
}

/** The conversation's link, with the files of its sessions looked at afresh. */
export async function checkedLink(run: Run): Promise<ConversationLink | null> {
  const { links, conversationId } = run
  const link = await links.getLink(conversationId)
  for (const entry of link?.links ?? []) {
    const { changesFiles } = SESSION_STORES[entry.provider]
    // Claude Code takes the file along when its agent goes into a worktree.
    if (!link || !entry.path || !(changesFiles || !existsSync(entry.path))) continue
    const path = await locatePath(run, link, entry)
    if (!path || path === entry.path) continue
    // How far one file was read says nothing of another.
    const found = { ...nativeOf(entry), path, ...(changesFiles && { readCursor: {} }) }
    await links.upsertLink({ conversationId, entry: found })
  }
  return links.verifyLinks(conversationId)
}

/** The entry's path; one that had to be found is remembered. */
export async function pathOf(run: Run, link: ConversationLink, entry: LinkEntry): Promise<string | undefined> {
  if (entry.path) return entry.path
  const path = await locatePath(run, link, entry)
  if (path) await run.links.backfillEntryPaths([{ conversationId: link.conversationId, ...nativeOf(entry), path }])
  return path
}

/** Reads the session whole. `messages` are its messages without our own hand-off texts. */
export async function readNative(run: Run, link: ConversationLink, entry: LinkEntry, options: ReadOptions) {
  const path = await pathOf(run, link, entry)
  if (path && (await isHollow(path))) throw new Error(SOURCE_DAMAGED)
  const ref = {
    ...nativeOf(entry),
    path,
    title: link.title,
    cwd: entry.cwd || link.cwd,
    mtime: entry.lastSeenMtime ?? 0,
    size: entry.lastSeenSize ?? 0,
  }
  const adapter = run.adapters.adapterFor(entry.provider)
  const read = await adapter.read(ref, ctxForEntry(run, link, entry), undefined, options)
  return { ...read, messages: stripHandoffs(read.session.messages) }
}
