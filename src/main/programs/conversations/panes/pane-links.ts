import { HOME_VARIABLES } from '#main/base/platform'
import { SESSION_STORES } from '#main/programs/sessions'
import { newConversationId } from '#shared/programs/canon'
import {
  type ConversationLink,
  type NativeSession,
  type SyncResult,
  safeConversationId,
} from '#shared/programs/conversations'
import { providerOfPane } from '#shared/programs/sessions'
import type { SpawnOptions } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import type { SessionLists } from '../list/session-lists.ts'
import { derivedConversationId, entryOf, homeIn, nativeOf, sameSession } from '../providers.ts'
import { seeFile } from '../store/link-rules.ts'
import type { Links } from '../store/links.ts'
import type { SourceSession, StoreEnv } from '../types.ts'

const POOL_KEY = 'YELTO_CLAUDE_TERMINAL_POOL'
/** A session that is this much older than the pane's start may still be the pane's. */
const ADOPTION_SLACK_MS = 60_000

/** What runs in a live pane. Session and conversation are empty until they are known. */
export interface PaneLink extends NativeSession {
  paneId: string
  conversationId: string
  cwd: string
  accountId?: string
  storeEnv?: StoreEnv
  customCommand?: string
  spawnAt: number
  /** Where the program keeps its present session, when it has said so. */
  file?: string
}

type PaneProgram = Pick<
  SpawnOptions,
  'paneId' | 'agent' | 'cwd' | 'customCommand' | 'engineId' | 'agentSessionId' | 'conversationId' | 'accountId'
>

export interface PaneLinkDeps {
  links: Links
  lists: Pick<SessionLists, 'listAllSessions' | 'listedSource'>
  /** The session's file; never rejects. */
  locate(session: NativeSession, place: { cwd: string; env?: StoreEnv }): Promise<string | undefined>
  isPaneAlive(paneId: string): boolean
  autoSync(): boolean
  syncConversation(conversationId: string): Promise<SyncResult>
  /** Shows a note in the pane. */
  notify(paneId: string, message: string): void
  /** The pane's session belongs to another conversation than the pane's record says. */
  moved(paneId: string, conversationId: string): void
  /** The link names the program that runs the conversation now. */
  launched(link: ConversationLink): void
}

function storeEnvOf(env: StoreEnv): StoreEnv | undefined {
  const named = HOME_VARIABLES.flatMap((key) => (env[key]?.trim() ? [[key, env[key].trim()]] : []))
  if (env[POOL_KEY] === '1') named.push([POOL_KEY, '1'])
  return named.length > 0 ? Object.fromEntries(named) : undefined
}

/** The pane's session. What is not known is not named, so that it clears nothing in the link. */
export function sourceOfPane(pane: PaneLink, path?: string): SourceSession {
  const { cwd, accountId, storeEnv, provider } = pane
  const home = homeIn(provider, storeEnv)
  return { ...nativeOf(pane), cwd, ...(path && { path }), ...(home && { home }), ...(accountId && { accountId }) }
}

/** Which conversation runs in which pane, for as long as the pane's process lives. */
export function createPaneLinks(deps: PaneLinkDeps) {
  const { links, lists, isPaneAlive } = deps
  const panes = new Map<string, PaneLink>()
  const underWay = new Set<Promise<void>>()

  /**
   * A pane keeps its conversation's id when its program begins another session: after "/clear", or a switch without
   * history. Taking that session into the old conversation would hand on the wrong history.
   */
  async function conversationOf(pane: PaneLink): Promise<string> {
    const named = await links.getLink(pane.conversationId)
    if (entryOf(named, pane)) return pane.conversationId
    // Also a new pane may go on in an old session: Codex says in which only after its start.
    const owner = await links.findByNativeSession(pane)
    if (owner) return owner.conversationId
    if (pane.conversationId && !named?.links.length) return pane.conversationId
    const derived = derivedConversationId(pane)
    return (await links.getLink(derived)) ? newConversationId() : derived
  }

  /** Records that the pane runs its session, and claims the conversation for it. */
  async function record(pane: PaneLink, knownPath?: string): Promise<void> {
    const { paneId, cwd, sessionId, conversationId: before } = pane
    const located = knownPath ?? (await deps.locate(pane, { cwd, env: pane.storeEnv }))
    const conversationId = await conversationOf(pane)
    // The pane may have ended, or gone on in yet another session.
    if (panes.get(paneId) !== pane || pane.sessionId !== sessionId) return
    pane.conversationId = conversationId
    // The program may have said it meanwhile.
    const path = located ?? (pane.file?.includes(sessionId) ? pane.file : undefined)
    const lastLaunch = { ...nativeOf(pane), at: pane.spawnAt }
    // Also that it is the usual one again: the conversation is opened later with the account that it had last.
    const entry = { ...sourceOfPane(pane, path), accountId: pane.accountId }
    await links.upsertLink({ conversationId, cwd, entry, lastLaunch })
    if (conversationId !== before) {
      deps.moved(paneId, conversationId)
      await links.releaseSession(before, paneId)
    }
    const claim = await links.claimSession({ conversationId, paneId, ...nativeOf(pane) }, isPaneAlive)
    if (!claim.ok) deps.notify(paneId, claim.message)
    const link = await links.getLink(conversationId)
    if (link) deps.launched(link)
  }

  async function noteFile(paneId: string, path: string): Promise<void> {
    if (!(await seeFile(path))) return
    const pane = panes.get(paneId)
    const { conversationId, provider, sessionId } = pane ?? {}
    // The pane may hear of its session only after that.
    if (pane) pane.file = path
    if (!conversationId || !provider || !sessionId || !path.includes(sessionId)) return
    await links.backfillEntryPaths([{ conversationId, provider, sessionId, path }])
  }

  function tracked(change: Promise<void>, failure: string): Promise<void> {
    const work = change.catch((error) => console.error(`[session] ${failure}`, error))
    underWay.add(work)
    return work.finally(() => underWay.delete(work))
  }
  const recorded = (pane: PaneLink, path?: string) => tracked(record(pane, path), 'связь беседы не записана')

  /** The pane that works in the session. */
  const holderOf = (session: NativeSession) => [...panes.values()].find((pane) => sameSession(pane, session))?.paneId

  /** The newest session of the pane's folder that is nobody else's. */
  async function unclaimedSession(pane: PaneLink) {
    const options = { nativeRows: true, env: pane.storeEnv }
    const { sessions } = await lists.listAllSessions(pane.cwd, false, options)
    return sessions.find(
      ({ provider, id, cwd, mtime, links, conversationId }) =>
        provider === pane.provider &&
        (!cwd || cwd === pane.cwd) &&
        mtime >= pane.spawnAt - ADOPTION_SLACK_MS &&
        (!links || conversationId === pane.conversationId) &&
        !holderOf({ provider, sessionId: id }),
    )
  }

  return {
    paneSession: (paneId: string): Readonly<PaneLink> | undefined => panes.get(paneId),
    holderOf,

    /**
     * Where a saved pane's next turn works, when its program has gone there with a conversation that the user chose in that
     * one's own list. See `folderOf` in `SessionStore`.
     */
    async folderOf(pane: Pane): Promise<string | undefined> {
      const provider = providerOfPane(pane)
      if (!provider || !pane.agentSessionId) return undefined
      const { home, folderOf } = SESSION_STORES[provider]
      return folderOf?.(pane.agentSessionId, home(panes.get(pane.id)?.storeEnv ?? {}, pane.cwd ?? ''))
    },

    /** Resolves when the registry knows of the panes linked and unlinked so far. */
    settled: () => Promise.all(underWay),

    /** The pane has its link when this returns; the promise is for the registry, and never rejects. */
    async linkPaneSpawn(options: PaneProgram, env: StoreEnv): Promise<void> {
      const { paneId } = options
      const provider = providerOfPane(options)
      if (!provider) return void panes.delete(paneId)
      const pane: PaneLink = {
        paneId,
        provider,
        sessionId: options.agentSessionId?.trim() ?? '',
        conversationId: safeConversationId(options.conversationId),
        cwd: options.cwd?.trim() ?? '',
        accountId: options.accountId?.trim() || undefined,
        customCommand: options.customCommand?.trim() || undefined,
        storeEnv: storeEnvOf(env),
        spawnAt: Date.now(),
      }
      panes.set(paneId, pane)
      if (pane.sessionId) await recorded(pane)
    },

    /** The pane's program has said in which session it works. */
    async noteSession(paneId: string, sessionId: string): Promise<void> {
      const before = panes.get(paneId)
      if (!before || before.sessionId === sessionId) return
      const pane = { ...before, sessionId, spawnAt: Date.now() }
      panes.set(paneId, pane)
      await recorded(pane)
    },

    /** The pane's program keeps its session in this file, once that is there. Never rejects. */
    noteFile: (paneId: string, path: string): Promise<void> =>
      tracked(noteFile(paneId, path), 'файл беседы не записан'),

    /** A pane whose session was split off goes with it. */
    async followBranch(branchId: string): Promise<void> {
      const branch = await links.getLink(branchId)
      await Promise.all([...panes.values()].filter((pane) => entryOf(branch, pane)).map((pane) => recorded(pane)))
    },

    /** Finds the session that the pane's program made by itself; false when there is none. */
    async adoptPaneSession(paneId: string): Promise<boolean> {
      const pane = panes.get(paneId)
      if (!pane?.cwd) return false
      const row = await unclaimedSession(pane).catch((error) => {
        console.error('[session] не удалось найти сессию панели', error)
      })
      if (!row || pane.sessionId) return false
      pane.sessionId = row.id
      await recorded(pane, row.path)
      return true
    },

    /** Never rejects. */
    async unlinkPaneExit(paneId: string): Promise<void> {
      const pane = panes.get(paneId)
      if (!pane) return
      panes.delete(paneId)
      if (!isPaneAlive(paneId))
        await tracked(links.releaseSession(pane.conversationId, paneId), 'притязание панели не снято')
      if (!deps.autoSync() || !pane.sessionId) return
      try {
        const { ok, error } = await deps.syncConversation(pane.conversationId)
        if (!ok && error) console.error(`[session] автосинк беседы: ${error}`)
      } catch (error) {
        console.error('[session] автосинк беседы не удался', error)
      }
    },
  }
}

export type PaneLinks = ReturnType<typeof createPaneLinks>
