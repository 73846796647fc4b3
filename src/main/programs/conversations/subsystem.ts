import type { Settings, StateStore } from '#main/base/platform'
import { profileEnv } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { keepClaudeSessions, type SessionRegistry } from '#main/programs/sessions'
import { createEvents } from '#shared/base'
import type { BridgeProgress, ConversationLink, NativeSession, SyncResult } from '#shared/programs/conversations'
import { providerCommands } from '#shared/programs/sessions'
import { createSessionLists } from './list/session-lists.ts'
import { createPaneLinks, type PaneLinkDeps } from './panes/pane-links.ts'
import { enrichHandoffRequest, sanitizeHandoffRequest } from './panes/request.ts'
import { derivedConversationId, entryOf, inItsHome } from './providers.ts'
import { createLabels } from './store/labels.ts'
import { createLinks } from './store/links.ts'
import { createSidecars } from './store/sidecar.ts'
import type { Run } from './transfer/run.ts'
import { createTransfer } from './transfer/transfer.ts'
import type { BridgeConfig, HandoffRequest } from './types.ts'

export interface ConversationsDeps extends Pick<Run, 'isPaneAlive' | 'isLimitLine'> {
  /** Holds our copies of conversations, their links and their labels. */
  sessionsDir: string
  settings: Pick<Settings, 'current'>
  state: Pick<StateStore, 'loadState'>
  adapters: Pick<SessionRegistry, 'adapterFor' | 'contextFor' | 'locateForPane'>
  /** The sessions with which chats go on. */
  inChats(): Promise<readonly (string | undefined)[]>
}

interface ConversationEvents {
  progress: [event: BridgeProgress]
  /** Null: every list and link must be read again. */
  changed: [link: ConversationLink | null]
  /** The user of the pane must be told. */
  paneNote: [paneId: string, message: string]
  /** The pane's session belongs to another conversation than the pane's record says. */
  paneMoved: [paneId: string, conversationId: string]
}

/** Conversations across the agent programs: where each is held, and how it moves from one program to another. */
export function createConversations(deps: ConversationsDeps) {
  const { sessionsDir, settings, state, adapters, isPaneAlive, isLimitLine } = deps
  const events = createEvents<ConversationEvents>('session')
  const sidecars = createSidecars(sessionsDir)
  const links = createLinks(sessionsDir, sidecars)
  const labels = createLabels(sessionsDir)

  function config(): BridgeConfig {
    const current = settings.current()
    return { ...current.sessionBridge, cmds: providerCommands(current) }
  }
  const progress = (event: BridgeProgress) => events.emit('progress', event)
  const bridge = createTransfer({ config, progress, adapters, links, sidecars, isPaneAlive, isLimitLine })
  const lists = createSessionLists({ config, adapters, links, labels, listsStale: () => events.emit('changed', null) })

  /** Announces what an operation did to its conversation. A branch changes two conversations, and maybe a pane's. */
  async function announced<Result extends Pick<SyncResult, 'ok' | 'link' | 'forkedTo'>>(work: Promise<Result>) {
    const result = await work
    if (result.forkedTo) {
      await panes.followBranch(result.forkedTo)
      events.emit('changed', null)
    } else if (result.ok && result.link) events.emit('changed', result.link)
    return result
  }
  /** The request as it is to be run, after the branch that it may ask for. */
  async function branched(request: HandoffRequest): Promise<HandoffRequest> {
    const conversationId = request.asBranch ? await bridge.splitSource(request) : undefined
    if (!conversationId) return request
    await panes.followBranch(conversationId)
    events.emit('changed', null)
    return { ...request, conversationId }
  }
  const syncConversation = (conversationId: string): Promise<SyncResult> =>
    announced(bridge.syncConversation(conversationId))

  const locate: PaneLinkDeps['locate'] = ({ provider, sessionId }, { cwd, env }) =>
    adapters
      .locateForPane(provider, sessionId, { cwd, env: { ...profileEnv(), ...env }, cmds: config().cmds })
      .catch(() => undefined) // the session is looked for again when it is needed
  const panes = createPaneLinks({
    links,
    lists,
    locate,
    isPaneAlive,
    syncConversation,
    autoSync: () => config().autoSync,
    notify: (paneId, message) => events.emit('paneNote', paneId, message),
    moved: (paneId, conversationId) => events.emit('paneMoved', paneId, conversationId),
    launched: (link) => events.emit('changed', link),
  })

  /** Never rejects. What is known is written at once, since looking for a new pane's session may take long. */
  async function flushLinks(): Promise<void> {
    await Promise.all([links.flushLinks(), panes.settled()])
    await links.flushLinks()
  }

  /** The ids of conversations and sessions that panes name, also in archived workspaces. */
  async function namedByPanes() {
    const panes = (await state.loadState()).workspaces.flatMap((workspace) => workspace.panes)
    return new Set(panes.flatMap(({ conversationId, agentSessionId }) => [conversationId, agentSessionId]))
  }

  async function keepSessions() {
    const named = await namedByPanes()
    // Without the session a chat still has its journal.
    for (const sessionId of await deps.inChats().catch(() => [])) named.add(sessionId)
    for (const [conversationId, { pinned }] of await labels.loadLabels()) if (pinned) named.add(conversationId)
    for (const { conversationId, links: entries } of await links.listLinks()) {
      if (named.has(conversationId)) for (const { sessionId } of entries) named.add(sessionId)
    }
    await keepClaudeSessions(
      (sessionId) => named.has(sessionId) || named.has(derivedConversationId({ provider: 'claude', sessionId })),
    )
  }

  async function collectGarbage() {
    const named = await namedByPanes()
    await links.gcLinks({
      isWanted: (link) => named.has(link.conversationId) || link.links.some(({ sessionId }) => named.has(sessionId)),
      locate(entry) {
        const { provider, sessionId, cwd, accountId } = entry
        const usual = adapters.contextFor(provider, { cwd, accountId, env: profileEnv(), cmds: config().cmds })
        return adapters.adapterFor(provider).locate?.(sessionId, inItsHome(entry, usual))
      },
    })
  }
  const subsystem = {
    upkeep: [
      { name: 'kept-sessions', keeps: true, run: keepSessions },
      { name: 'conversations', run: collectGarbage },
    ],
    quit: { saves: [{ name: 'links', run: flushLinks }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    lists,
    panes,
    getLink: links.getLink,
    /** Where the session was last seen; its file may be gone since. */
    fileOf: async (session: NativeSession) => entryOf(await links.findByNativeSession(session), session)?.path,
    flushLinks,
    setLabel: labels.setLabel,
    /** Makes a page's request safe and complete. */
    prepareHandoffRequest: (raw: unknown) =>
      enrichHandoffRequest({ links, lists, locate, panes }, sanitizeHandoffRequest(raw)),
    planHandoff: bridge.planHandoff,
    handoff: async (request: HandoffRequest) => announced(bridge.handoff(await branched(request))),
    async transferCopy(request: HandoffRequest) {
      const result = await bridge.transferCopy(await branched(request))
      if (result.forkedTo) await panes.followBranch(result.forkedTo)
      if (result.ok || result.forkedTo) events.emit('changed', null)
      return result
    },
    syncConversation,
    repairConversation: (conversationId: string) => announced(bridge.repairConversation(conversationId)),
    async forgetConversation(conversationId: string) {
      const link = await links.getLink(conversationId)
      const label = (await labels.loadLabels()).get(conversationId)
      // Without its link it is listed under the id of its session.
      if (link && label) await labels.setLabel(derivedConversationId(link.head), label)
      await bridge.forgetConversation(conversationId)
      events.emit('changed', null)
    },
  }
}

export type Conversations = ReturnType<typeof createConversations>
