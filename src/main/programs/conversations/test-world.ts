import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createSessionRegistry, type SessionAdapter, sessionRegistry } from '#main/programs/sessions'
import { blocksText, type CanonMessage, type CanonRole, isHandshake } from '#shared/programs/canon'
import { messageOf, sessionOf } from '#shared/programs/canon/testing'
import type { ProviderId } from '#shared/programs/sessions'
import { normalizeSettings } from '#shared/programs/settings'
import type { Pane, Workspace } from '#shared/window/state'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { derivedConversationId } from './providers.ts'
import { createConversations } from './subsystem.ts'
import { claudeTranscript, claudeTurn } from './testing.ts'
import type { HandoffRequest } from './types.ts'

// Every hand-off waits several times for the disk, which a busy machine may keep waiting for seconds.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 })

export const PROJECT = '/home/user/shop'

/** A folder that is removed after the test, once `settle` has ended. */
export function testFolder(settle: () => unknown = () => {}): string {
  const folder = mkdtempSync(join(tmpdir(), 'conversations-'))
  onTestFinished(async () => {
    await settle()
    vi.useRealTimers()
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    removeFolder(folder)
  })
  return folder
}

/** As OpenCode: its sessions are no files, and it gives everything back as text under ids of its own. */
function memoryOpencode() {
  const sessions = new Map<string, CanonMessage[]>()
  const folders = new Map<string, string>()
  function say(sessionId: string, role: CanonRole, text: string) {
    const messages = sessions.get(sessionId) ?? []
    const message = messageOf(`${sessionId}-${messages.length}`, role, text)
    const origin = { provider: 'opencode', sessionId } as const
    sessions.set(sessionId, [...messages, { ...message, origin, ...(isHandshake(text) && { handoff: true }) }])
  }
  let made = 0
  const adapter: SessionAdapter = {
    ...sessionRegistry.adapterFor('opencode'),
    discover: async () => [],
    async read({ sessionId }) {
      const messages = sessions.get(sessionId)
      if (!messages) throw new Error('нет такой сессии')
      const session = sessionOf(messages)
      const cwd = folders.get(sessionId) ?? PROJECT
      return { session: { ...session, meta: { ...session.meta, sourceProvider: 'opencode', cwd } }, cursor: {} }
    },
    async write({ session, ctx, target, appendFrom, handshake = '' }) {
      const sessionId = target?.sessionId ?? `ses_${++made}`
      if (!target) folders.set(sessionId, ctx.cwd)
      const messages = session.messages.slice(appendFrom)
      say(sessionId, 'user', handshake)
      for (const { role, blocks } of messages) say(sessionId, role, blocksText(blocks))
      return { provider: 'opencode', sessionId, written: messages.length, cursor: {}, warnings: [] }
    },
  }
  const textsOf = (sessionId = '') => sessions.get(sessionId)?.map(({ blocks }) => blocksText(blocks)) ?? []
  return { adapter, sessions, folders, say, textsOf }
}

/** Conversations over real files of Claude Code and Codex, one of which has begun in Claude Code. */
export function createWorld() {
  const home = testFolder(() => conversations.flushLinks())
  const claudeHome = join(home, 'claude')
  vi.stubEnv('CLAUDE_CONFIG_DIR', claudeHome)
  vi.stubEnv('CODEX_HOME', join(home, 'codex'))
  const settings = normalizeSettings({})
  const options = { ...settings.sessionBridge }
  const opencode = memoryOpencode()
  const livePanes = new Set<string>()
  const stored = { panes: [] as Partial<Pane>[], chats: [] as string[] }
  const sessionsDir = join(home, 'sessions')
  const conversations = createConversations({
    sessionsDir,
    settings: { current: () => ({ ...settings, sessionBridge: options }) },
    state: {
      loadState: async () => ({ version: 2, workspaces: [{ archived: true, panes: stored.panes } as Workspace] }),
    },
    adapters: createSessionRegistry({ ...sessionRegistry.ADAPTERS, opencode: opencode.adapter }),
    isPaneAlive: (paneId) => livePanes.has(paneId),
    isLimitLine: (_provider, line) => line.startsWith('Лимит'),
    inChats: async () => stored.chats,
  })

  function newClaude(question: string, answer: string) {
    const transcript = claudeTranscript(claudeHome, PROJECT)
    transcript.add(...claudeTurn(question, answer))
    const from = { provider: 'claude', sessionId: transcript.sessionId, cwd: PROJECT } as const
    return { ...transcript, from, conversationId: derivedConversationId(from) }
  }
  const claude = newClaude('в1', 'о1')
  const { conversationId } = claude
  return {
    home,
    claudeHome,
    sessionsDir,
    options,
    opencode,
    livePanes,
    stored,
    conversations,
    claude,
    newClaude,
    conversationId,
    /** The first hand-off names the session in Claude Code as its source. */
    async handTo(to: ProviderId, more: Partial<HandoffRequest> = {}) {
      const from = (await conversations.getLink(conversationId)) ? undefined : claude.from
      return conversations.handoff({ conversationId, to, from, ...more })
    },
  }
}
