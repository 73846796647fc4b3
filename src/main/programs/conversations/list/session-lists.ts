import { realpath } from 'node:fs/promises'
import { profileEnv } from '#main/base/platform'
import { createPacer } from '#main/base/timing'
import { known, NO_TITLE, type SessionRef, type SessionRegistry } from '#main/programs/sessions'
import { folderKey, messageOf, sharedRuns } from '#shared/base'
import { byLink, pathKey } from '#shared/platform'
import { unreadableTotal } from '#shared/programs/canon'
import type { ConversationLink, SessionList, SessionListRow } from '#shared/programs/conversations'
import { PROVIDER_IDS } from '#shared/programs/sessions'
import { derivedConversationId, entryKey, entryOf, homeIn } from '../providers.ts'
import type { Labels } from '../store/labels.ts'
import type { FoundPath, Links } from '../store/links.ts'
import type { BridgeConfig, SourceSession, StoreEnv } from '../types.ts'
import { createDiscovery } from './discovery.ts'
import { conversationRows, mergeSessionLists } from './rows.ts'

const LISTED_MAX = 20_000
const ROOTS_MAX = 8

export interface ListOptions {
  /** for each program */
  limit?: number
  /** one row for each session, not for each conversation */
  nativeRows?: boolean
  /** with the runs that had no human */
  background?: boolean
  env?: StoreEnv
}

interface SessionListsDeps {
  adapters: Pick<SessionRegistry, 'adapterFor' | 'contextFor'>
  config(): BridgeConfig
  links: Links
  labels: Labels
  /** A list was answered without a program that has been listed since. */
  listsStale(): void
}

function rowOf(session: SessionRef, conversationId: string, link?: ConversationLink): SessionListRow {
  const { sessionId: id, ...ref } = session
  const { links, lastLaunch, forkedFrom } = link ?? {}
  const accountId = entryOf(link, session)?.accountId
  return {
    ...ref,
    id,
    title: ref.title || NO_TITLE,
    conversationId,
    ...known({ links, lastLaunch, forkedFrom, accountId }),
  }
}

/** The sessions of all programs in one list, with what links and labels say of them. */
export function createSessionLists({ adapters, config, links, labels, listsStale }: SessionListsDeps) {
  const discover = createDiscovery(listsStale)
  const shared = sharedRuns<SessionList>()
  /** Where the listed conversations without a link are: a page names only their ids. */
  const listedByConversation = new Map<string, SourceSession>()

  async function askPrograms(cwd: string, all: boolean, { limit, env }: ListOptions) {
    // Most programs know the folder behind a link by which the user has opened it.
    const real = all ? cwd : await realpath(cwd).catch(() => cwd)
    const folders = pathKey(real) === pathKey(cwd) ? [cwd] : [cwd, real]
    const input = { env: { ...profileEnv(), ...env }, cmds: config().cmds }
    const listed = PROVIDER_IDS.filter((provider) => adapters.adapterFor(provider).caps.canDiscover)
    return Promise.all(
      listed.map(async (provider) => {
        try {
          const found = await Promise.all(
            folders.map((folder) => {
              const ctx = adapters.contextFor(provider, { ...input, cwd: folder })
              return discover(adapters.adapterFor(provider), ctx, { all, limit })
            }),
          )
          if (folders.length === 1) return { provider, refs: found.flat() }
          const refs = found.flat().map((ref) => (ref.cwd ? { ...ref, cwd: byLink(cwd, real, ref.cwd) } : ref))
          return { provider, refs: [...new Map(refs.map((ref) => [ref.sessionId, ref])).values()] }
        } catch (error) {
          return { provider, refs: [], warning: `${provider}: ${messageOf(error)}` }
        }
      }),
    )
  }

  async function sessionRows(refs: readonly SessionRef[], known: readonly ConversationLink[], options: ListOptions) {
    const { background, env } = options
    const linkOf = new Map(known.flatMap((link) => link.links.map((entry) => [entryKey(entry), link] as const)))
    const pacer = createPacer()
    const rows: SessionListRow[] = []
    const paths: FoundPath[] = []
    for (const ref of refs) {
      if (pacer.due()) await pacer.rest()
      const { provider, sessionId, path, cwd } = ref
      const link = linkOf.get(entryKey(ref))
      if ((ref.background || link?.inChat) && !background && !link?.lastLaunch) continue
      const conversationId = link?.conversationId ?? derivedConversationId(ref)
      if (!link) {
        if (listedByConversation.size > LISTED_MAX) listedByConversation.clear()
        listedByConversation.set(conversationId, { provider, sessionId, path, cwd, home: homeIn(provider, env) })
      } else if (path && !entryOf(link, ref)?.path) paths.push({ conversationId, provider, sessionId, path })
      rows.push(rowOf(ref, conversationId, link))
    }
    await links.backfillEntryPaths(paths)
    return rows
  }

  /** No field is undefined: a list that JSON alone keeps gets to its page in a quarter of the time. */
  async function buildList(root: string, all: boolean, options: ListOptions): Promise<SessionList> {
    const answers = await askPrograms(root, all, options)
    const known = await links.listLinks()
    const refs = answers.flatMap(({ refs }) => refs)
    const rows = await sessionRows(refs, known, options)
    const providers = answers.flatMap(({ provider, warning }) => (warning ? [] : provider))
    const failed = answers.flatMap(({ provider, warning }) => (warning ? provider : []))
    return {
      exists: refs.length > 0,
      sessions: options.nativeRows
        ? rows.sort((one, other) => other.mtime - one.mtime)
        : conversationRows(rows, new Map(known.map((link) => [link.conversationId, link])), await labels.loadLabels()),
      providers,
      degraded: failed.length > 0,
      ...(failed.length > 0 && { failed }),
      warnings: answers.flatMap(({ warning }) => warning ?? []),
      hidden: { background: refs.length - rows.length, unreadable: unreadableTotal(providers) },
    }
  }

  /** Of one folder, or with `all` of every project. */
  function listAllSessions(root: string, all = false, options: ListOptions = {}): Promise<SessionList> {
    const { limit = 0, nativeRows = false, background = false, env = {} } = options
    return shared(JSON.stringify([root, all, limit, nativeRows, background, env]), () => buildList(root, all, options))
  }

  return {
    listAllSessions,
    /** Only the first folder's failure is the list's. */
    async listSessionsInRoots(roots: readonly string[], options: ListOptions): Promise<SessionList> {
      const keys = roots.map(folderKey)
      const [first = '', ...others] = roots.filter((root, at) => root && keys.indexOf(folderKey(root)) === at)
      const main = listAllSessions(first, false, options)
      if (others.length === 0) return main
      const more = others
        .slice(0, ROOTS_MAX - 1)
        .map((root) => listAllSessions(root, false, options).catch(() => undefined))
      const list = mergeSessionLists(await Promise.all([main, ...more]))
      return others.length > more.length ? { ...list, partial: true } : list
    },
    listedSource: (conversationId: string) => listedByConversation.get(conversationId),
  }
}

export type SessionLists = ReturnType<typeof createSessionLists>
