import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { noWorkspaces } from '#main/base/platform/testing'
import { type Conversations, createConversations } from '#main/programs/conversations'
import { contextFor, sessionRegistry } from '#main/programs/sessions'
import { conversationOf, said } from '#main/programs/sessions/testing'
import { type RealPanes, startPanes } from './panes.ts'
import { createTurns, OPENCODE, type Program, stepsIn } from './turns.ts'

// A road starts OpenCode a dozen times, each of which takes many seconds on a busy machine.
vi.setConfig({ testTimeout: 1_800_000 })

let panes: RealPanes
let conversations: Conversations

beforeEach(async () => {
  panes = await startPanes()
  conversations = createConversations({
    sessionsDir: join(panes.home, 'conversations'),
    settings: { current: () => panes.settings },
    state: noWorkspaces,
    adapters: sessionRegistry,
    isPaneAlive: () => false,
    isLimitLine: () => false,
    inChats: async () => [],
  })
})
afterEach(async () => {
  await conversations.flushLinks()
  await panes.close()
})

/**
 * A turn with two calls in one answer in each program of the road, with a hand-off between each two. Answers the session of
 * each turn.
 */
async function travel([first, ...others]: [Program, ...Program[]], opencodeMajor: 1 | 2 = 1): Promise<string[]> {
  panes.settings.opencodeCmd = OPENCODE[opencodeMajor]
  const turn = createTurns(panes, opencodeMajor)
  const { sessionId } = await turn(first, undefined, 2)
  const sessions = [sessionId]
  let source: object = { from: { provider: first, sessionId, cwd: panes.project } }
  for (const to of others) {
    const moved = await conversations.handoff({ ...source, to, cwd: panes.project })
    expect(moved.error).toBeUndefined()
    const { told, due, sessionId } = await turn(to, moved.sessionId, 2)
    expect(told, `turn ${sessions.length + 1}, in ${to}`).toEqual(due)
    expect(sessionId).toBe(moved.sessionId)
    if (to === 'opencode') expect(panes.model.requests.at(-1)?.model, 'the configured model').toBe('second')
    sessions.push(sessionId)
    source = { conversationId: moved.conversationId }
  }
  return sessions
}

test.each([1, 2] as const)(
  'between Claude Code, Codex and OpenCode %i, each way: each tells the model all earlier steps, once and in order',
  async (major) => {
    const sessions = await travel(['claude', 'codex', 'claude', 'opencode', 'codex', 'opencode', 'claude'], major)
    // Each program goes on with its session, but for OpenCode 2, which cannot add to one.
    expect(new Set(sessions).size).toBe(major === 1 ? 3 : 4)
  },
)

test.each([1, 2] as const)('a day of work in OpenCode %i comes back to Claude Code and Codex whole', async (major) => {
  panes.settings.opencodeCmd = OPENCODE[major]
  const turn = createTurns(panes, major)
  const { sessionId: began } = await turn('claude', undefined, 60)
  let source: object = { from: { provider: 'claude', sessionId: began, cwd: panes.project } }
  const moveTo = async (to: Program, calls?: number) => {
    const moved = await conversations.handoff({ ...source, to, cwd: panes.project })
    expect(moved.error).toBeUndefined()
    source = { conversationId: moved.conversationId }
    return { ...(await turn(to, moved.sessionId, calls)), warnings: moved.warnings }
  }
  for (const [to, calls] of [
    ['codex', 60],
    ['opencode', 210],
    ['claude', 60],
    ['codex', 1],
  ] as const) {
    const { told, due, sessionId } = await moveTo(to, calls)
    expect(told, to).toEqual(due)
    if (to === 'claude') expect(sessionId).toBe(began)
  }
  // OpenCode's own limit: what it does not hold yet is shortened, and the user is told.
  const { told, due, warnings } = await moveTo('opencode')
  if (told.length < due.length) expect(warnings.join()).toContain('не влезла в бюджет переноса')
  const back = await moveTo('claude')
  expect(back.told).toEqual(back.due)
})

test.each(['codex', 'opencode'] as const)(
  'a session that %s began itself takes what was said elsewhere',
  async (home) => {
    const [first, , back] = await travel([home, 'claude', home, 'claude'])
    expect(back).toBe(first)
  },
)

test.each([
  ['claude', 'codex', 1],
  ['codex', 'claude', 1],
  ['claude', 'opencode', 1],
  ['claude', 'opencode', 2],
] as const)(
  'from %s, a pane of %s (OpenCode %i) shows the conversation and goes on with it',
  async (provider, to, major) => {
    panes.settings.opencodeCmd = OPENCODE[major]
    const { sessionId } = await createTurns(panes, major)(provider)
    const { patch } = await conversations.handoff({ from: { provider, sessionId, cwd: panes.project }, to })
    panes.spawn({ ...patch })
    await panes.until(() => panes.rows().some((row) => /(?<!ответь )answer-1/.test(row)))
    expect(await panes.ready()).toBe(true)
    const before = panes.model.bodies.length
    expect(await panes.submit('дальше')).toEqual({ ok: true })
    const body = await panes.until(() => panes.model.bodies[before])
    expect(stepsIn(body)).toEqual(['prompt-1', 'call-1', 'result-1', 'answer-1'])
    if (to === 'opencode') expect(panes.model.requests.at(-1)?.model).toBe('second')
  },
)

test.each([1, 2] as const)('what "/undo" has taken back in OpenCode %i stays behind', async (major) => {
  const turn = createTurns(panes, major)
  panes.settings.opencodeCmd = OPENCODE[major]
  const { sessionId } = await turn('opencode')
  await turn('opencode', sessionId)
  panes.spawn({ agent: 'custom', engineId: 'opencode', customCommand: OPENCODE[major], agentSessionId: sessionId })
  await panes.until(() => panes.ready())
  panes.press('/undo')
  const shows = (text: string) => panes.until(() => panes.rows().join().includes(text))
  await shows('Undo')
  panes.press('\r')
  await shows('1 message reverted')
  const from = { provider: 'opencode', sessionId, cwd: panes.project } as const
  const moved = await conversations.handoff({ from, to: 'claude' })
  await turn('claude', moved.sessionId)
  const told = stepsIn(panes.model.bodies.at(-1))
  expect(told.filter((step) => /^(?:prompt|answer)/.test(step))).toEqual(['prompt-1', 'answer-1', 'prompt-3'])
})

test('Codex takes tool calls as calls when the user asks for that', async () => {
  panes.settings.sessionBridge.codexStructuredTools = true
  await travel(['claude', 'codex'])
  expect(panes.model.bodies.at(-1)).toContain('"type":"function_call_output"')
})

test.each([1, 2] as const)('OpenCode %i gives back the whole of a long conversation', async (major) => {
  createTurns(panes, major)
  const ctx = contextFor('opencode', { cwd: panes.project, cmds: { opencode: OPENCODE[major] } })
  const { opencode } = sessionRegistry.ADAPTERS
  const messages = Array.from({ length: 400 }, (_, at) =>
    said(at % 2 ? 'assistant' : 'user', `${at} ${'я'.repeat(1500)}`),
  )
  await opencode.write({ session: conversationOf(messages), ctx, mode: 'create', appendFrom: 0 })
  const [ref = expect.fail('not listed')] = await opencode.discover(ctx)
  const { session } = await opencode.read(ref, ctx)
  expect(session.messages.map(({ blocks }) => blocks)).toEqual(messages.map(({ blocks }) => blocks))
})
