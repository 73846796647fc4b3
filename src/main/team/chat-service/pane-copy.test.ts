import { expect, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import type { Launch } from '#main/programs/terminals'
import type { ChatMeta } from '#shared/programs/chats'
import { createPaneCopyStage } from './pane-copy.ts'

const CHAT = { engine: 'claude', nativeSessionId: 's-chat', cwd: '/shop' } as ChatMeta
const COPY = { ok: true, sessionId: 's-copy' }

interface Outcome {
  kept?: string
  bound?: boolean
  refused?: boolean
  told?: boolean
}

test.each<[string, object, { sessionId?: string; error?: string; code?: string } | undefined, Outcome]>([
  ['goes on with a copy of what a chat goes on with', {}, COPY, { kept: 's-copy', bound: true }],
  ['does not start in the session of a chat when it gets no copy', {}, { error: 'диск полон' }, { refused: true }],
  ['starts as ever when there is nothing to copy', {}, { error: 'нет файла', code: 'no-source' }, {}],
  ['shares the session of a chat, and says so, when copies are off', {}, { code: 'unsupported' }, { told: true }],
  ['keeps a conversation of its own', { agentSessionId: 's-own' }, undefined, { kept: 's-own' }],
  ['is not taken for the chat’s program', { agent: 'codex' }, undefined, {}],
  ['begins a new conversation as it is', { freshSession: true }, undefined, {}],
])('a pane %s', async (_case, more, answer, { kept = 's-chat', bound = false, refused = false, told = bound }) => {
  const transferCopy = vi.fn(async () => answer)
  const [inPage, notePane] = [fakePage(), vi.fn()]
  const conversations = { transferCopy } as never
  const stage = createPaneCopyStage({ chats: async () => [CHAT], conversations, inPage, notePane })
  const options = { paneId: 'p1', agent: 'claude', agentSessionId: 's-chat', cwd: '/copy', ...more }
  const refusal = await stage.run({ options, extras: { env: {} } } as unknown as Launch)

  const from = { provider: 'claude', sessionId: 's-chat', cwd: '/shop' }
  const request = { from, to: 'claude', paneId: 'p1', cwd: '/copy', env: {} }
  expect(transferCopy.mock.calls).toEqual(answer ? [[request]] : [])
  expect(refusal !== undefined).toBe(refused)
  expect(options.agentSessionId).toBe(kept)
  // Or its next start would leave behind what was said in it.
  const binding = { paneId: 'p1', sessionId: 's-copy', copyOf: 's-chat' }
  expect(inPage.mock.calls).toEqual(bound ? [['bindCodexSession', binding]] : [])
  expect(notePane).toHaveBeenCalledTimes(Number(told))
})
