// Claude Code's stand-in runs in a real pane, and stops at its limit.
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { syncClaudeHooks } from '#main/programs/harness'
import { createTestHarness, receiveHooks } from '#main/programs/harness/testing'
import { testSettings } from '#main/programs/terminals/testing'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import { createLimitFallback, type LimitFallbackDeps } from './subsystem.ts'

const DAY_MS = 86_400_000
const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

let agents: AgentHome
let end: () => Promise<void>

beforeEach(() => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
})
afterEach(async () => {
  await end()
  vi.unstubAllEnvs()
  agents.remove()
})

const settled = (read: () => void) => vi.waitFor(read, { timeout: 20_000, interval: 50 })

test('the promised wait for a reset outlives all that gives the agent nothing to do, until it gets a prompt', async () => {
  const settings = testSettings({ shell: '/bin/bash', limitFallbackMode: 'ask', limitAutoResume: true })
  const { terminals, harness, network, shell } = createTestHarness(settings)
  terminals.stages.push(harness.stages.attach)
  await syncClaudeHooks(true)
  const posted: unknown[] = []
  const stopHooks = await receiveHooks(harness, agents.home, (event) => posted.push(event))
  end = async () => {
    await terminals.shutdown()
    await stopHooks()
  }
  const pane = {
    paneId: 'p',
    provider: 'claude',
    sessionId: SESSION,
    conversationId: 'c',
    cwd: agents.project,
    spawnAt: 1,
  }
  const deps = {
    settings,
    shell,
    terminals,
    network,
    harness,
    limits: { candidates: () => [], noteRefusal() {}, noteServed() {}, isOfOthers: () => false },
    conversations: { on() {}, panes: { paneSession: () => pane } },
    paneHands: {},
    handoffs: { seeds: { willContinue: () => false } },
  }
  const { isWaiting, requests } = createLimitFallback(deps as unknown as LimitFallbackDeps)

  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'claude', agentSessionId: SESSION }
  terminals.requests['pty:spawn'](options)
  await settled(() => expect(posted).toContain('SessionStart'))
  const type = async (text: string) => {
    const press = (data: string) => terminals.requests['pty:input']({ paneId: 'p', data, binary: false })
    press(text)
    await settled(() => expect(terminals.mirror.screen('p')).toContain(text))
    press('\r')
  }
  await type('лимит 5:00 PM')
  await settled(() => expect(isWaiting('p')).toBe(true))

  await type('')
  await type('/usage')
  expect(isWaiting('p')).toBe(true)
  expect(await harness.prompts.submit('p', '/status')).toEqual({ ok: true })
  expect(isWaiting('p')).toBe(true)

  const restart = async (meanwhile = () => {}) => {
    posted.length = 0
    terminals.requests['pty:kill']({ paneId: 'p' })
    await settled(() => expect(isWaiting('p')).toBe(false))
    meanwhile()
    terminals.requests['pty:spawn'](options)
    await settled(() => expect(posted).toContain('SessionStart'))
  }
  await restart()
  expect(isWaiting('p')).toBe(true)

  await type('ответь 42')
  expect(isWaiting('p')).toBe(false)

  const choose = () => requests['limits:fallbackWait']('p', `${requests['limits:fallbackList']()[0]?.id}`)
  await type('лимит 6:00 PM')
  await settled(() => expect(isWaiting('p')).toBe(true))
  choose()
  await restart()
  expect(isWaiting('p')).toBe(true)
  await restart(() => vi.setSystemTime(Date.now() + 2 * DAY_MS))
  vi.useRealTimers()
  expect(isWaiting('p')).toBe(false)

  await type('лимит 7:00 PM')
  await settled(() => expect(isWaiting('p')).toBe(true))
  Object.assign(pane, { accountId: 'claude:other' })
  await restart()
  expect(isWaiting('p')).toBe(false)
}, 60_000)
