// The folder of the invented program: the whole of what its conversations need.
import { appendFile, mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SessionAdapter, SessionStore } from '#main/programs/sessions'
import { recordsOfLines, textOrEmpty } from '#shared/base'
import {
  blocksText,
  type CanonMessage,
  messageId,
  newConversationId,
  YELTO_SESSION_SCHEMA,
} from '#shared/programs/canon'
import type { ProviderId } from '#shared/programs/sessions'

/** Known as a program only where its row has been added. */
const PARROT = 'parrot' as ProviderId

const fileOf = (home: string, sessionId: string) => join(home, `${sessionId}.jsonl`)
const linesOf = async (path: string) => recordsOfLines(await readFile(path, 'utf8'))

const parrotAdapter: SessionAdapter = {
  caps: {
    provider: PARROT,
    level: 'native',
    canDiscover: true,
    canRead: true,
    canWrite: true,
    canAppend: true,
    canAssignId: true,
    keepsToolCalls: false,
    keepsReasoning: false,
    cwdSensitive: false,
    verifiedAgainst: 'parrot 1',
  },
  probe: async () => ({ available: true }),
  async discover({ home, cwd }, { all } = {}) {
    const names = await readdir(home).catch(() => [])
    const sessions = await Promise.all(
      names.map(async (name) => {
        const path = join(home, name)
        const { mtimeMs: mtime, size } = await stat(path)
        const [first] = await linesOf(path)
        const at = textOrEmpty(first?.cwd)
        return {
          provider: PARROT,
          sessionId: name.slice(0, -6),
          path,
          title: textOrEmpty(first?.text),
          cwd: at,
          mtime,
          size,
        }
      }),
    )
    return sessions.filter((session) => all || session.cwd === cwd)
  },
  async read({ sessionId, cwd = '' }, { home }) {
    const messages = (await linesOf(fileOf(home, sessionId))).map((line, seq): CanonMessage => {
      const origin = { provider: PARROT, sessionId, nativeId: `${sessionId}-${seq}` }
      const role = line.role === 'user' ? 'user' : 'assistant'
      return {
        id: messageId(origin, seq, ''),
        role,
        seq,
        blocks: [{ type: 'text', text: textOrEmpty(line.text) }],
        origin,
      }
    })
    return {
      session: {
        schema: YELTO_SESSION_SCHEMA,
        conversationId: newConversationId(),
        meta: { sourceProvider: PARROT, sourceSessionId: sessionId, cwd, title: '', updatedAt: Date.now() },
        messages,
        pending: { openToolCalls: [], queuedUserMessages: [] },
        report: { dropped: [], truncated: [], warnings: [] },
      },
      cursor: { lines: messages.length },
    }
  },
  async write({ session: { conversationId, messages }, ctx: { home, cwd }, target, appendFrom }) {
    const sessionId = target?.sessionId ?? conversationId
    const added = messages.slice(appendFrom)
    await mkdir(home, { recursive: true })
    const lines = added.map(({ role, blocks }) => `${JSON.stringify({ role, text: blocksText(blocks), cwd })}\n`)
    await appendFile(fileOf(home, sessionId), lines.join(''))
    return { provider: PARROT, sessionId, written: added.length, cursor: { lines: messages.length }, warnings: [] }
  },
  resumeSpec: (agentSessionId) => ({
    agent: 'custom',
    engineId: PARROT,
    agentSessionId,
    customCommand: `parrot --resume ${agentSessionId}`,
  }),
  existsSync: () => true,
}

export const parrotStore: SessionStore = {
  adapter: parrotAdapter,
  home: () => join(homedir(), '.parrot'),
  continueBudget: 100_000,
}
