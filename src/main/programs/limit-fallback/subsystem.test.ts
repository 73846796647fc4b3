// Claude Code's stand-in runs in a real pane, and stops at its limit.
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { syncClaudeHooks } from '#main/programs/harness'
import { AttentionQueue, createTestHarness, receiveHooks } from '#main/programs/harness/testing'
import { recentCodexRollout } from '#main/programs/sessions'
import { testSettings } from '#main/programs/terminals/testing'
import { createEvents } from '#shared/base'
import { type ComputingProcess, isInside, platform } from '#shared/platform'
import type { LimitCandidateSpec } from '#shared/programs/limits'
import { type AgentHome, createAgentHome } from '../../../../tests/agents/home.ts'
import { createLimitFallback, type LimitFallbackDeps } from './subsystem.ts'

const SESSION = '7f0c2c6e-93a5-4a9b-8d38-0c6a0b1f2e3d'

let agents: AgentHome
let end: (() => Promise<void>) | undefined

beforeEach(() => {
  agents = createAgentHome()
  for (const [name, value] of Object.entries(agents.env)) vi.stubEnv(name, value)
  for (const name of ['YELTO_DATA_DIR', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR', 'XDG_DATA_HOME']) vi.stubEnv(name, undefined)
  vi.stubEnv('YELTO_PROFILE', 'default')
})
afterEach(async () => {
  vi.useRealTimers()
  await end?.()
  end = undefined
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
    limits: { candidates: () => [], noteRefusal: () => true, noteServed() {}, isOfOthers: () => false },
    conversations: { on() {}, panes: { paneSession: () => pane } },
    paneHands: {},
    handoffs: { seeds: { willContinue: () => false, dropSeed() {} } },
  }
  const { isWaiting } = createLimitFallback(deps as unknown as LimitFallbackDeps)

  const options = { paneId: 'p', workspaceId: 'w', cwd: agents.project, agent: 'claude', agentSessionId: SESSION }
  terminals.requests['pty:spawn'](options)
  await settled(() => expect(posted).toContain('SessionStart'))
  const type = async (text: string) => {
    const press = (data: string) => terminals.requests['pty:input']({ paneId: 'p', data, binary: false })
    press(text)
    await settled(() => expect(terminals.mirror.screen('p')).toContain(text))
    press('\r')
  }
  await type('лимит')
  await settled(() => expect(isWaiting('p')).toBe(true))

  await type('')
  await type('/usage')
  expect(isWaiting('p')).toBe(true)
  expect(await harness.prompts.submit('p', '/status')).toEqual({ ok: true })
  expect(isWaiting('p')).toBe(true)

  const restart = async () => {
    posted.length = 0
    terminals.requests['pty:kill']({ paneId: 'p' })
    await settled(() => expect(isWaiting('p')).toBe(false))
    terminals.requests['pty:spawn'](options)
    await settled(() => expect(posted).toContain('SessionStart'))
  }
  await restart()
  expect(isWaiting('p')).toBe(true)

  await type('ответь 42')
  expect(isWaiting('p')).toBe(false)

  await type('лимит')
  await settled(() => expect(isWaiting('p')).toBe(true))
  Object.assign(pane, { accountId: 'claude:other' })
  await restart()
  expect(isWaiting('p')).toBe(false)
})

/** A session of Codex that has just hit a limit, which is over in a few minutes. */
function codexAtItsLimit(home: string): string {
  const now = new Date()
  const time = now.getTime().toString(16).padStart(12, '0')
  const session = `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-000000000001`
  const [year, month, day] = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
  const folder = join(home, 'sessions', `${year}`, `${month}`.padStart(2, '0'), `${day}`.padStart(2, '0'))
  const primary = { used_percent: 100, window_minutes: 300, resets_at: Math.round(now.getTime() / 1000) + 600 }
  const error = { message: 'Usage limit reached', codex_error_info: 'usage_limit_exceeded' }
  const events = [
    { type: 'token_count', rate_limits: { limit_id: 'codex', primary } },
    { type: 'task_complete', turn_id: 't1', error },
  ]
  mkdirSync(folder, { recursive: true })
  const lines = events.map((payload) => JSON.stringify({ timestamp: now.toISOString(), type: 'event_msg', payload }))
  writeFileSync(join(folder, `rollout-${session}.jsonl`), `${lines.join('\n')}\n`)
  return session
}

/** A pane whose Codex stands there. */
function createCodexPane(limitFallbackMode: 'ask' | 'auto', places: readonly LimitCandidateSpec[] = []) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const home = join(agents.home, 'codex')
  const agentSessionId = codexAtItsLimit(home)
  const storeEnv = { CODEX_HOME: home }
  const link = {
    paneId: 'p',
    provider: 'codex',
    sessionId: agentSessionId,
    conversationId: 'c',
    spawnAt: 1,
    storeEnv,
  }
  const terminals = createEvents<Record<string, unknown[]>>('terminals')
  const rows = vi.fn(() => ['❯ ', '  Continuing automatically at 5pm · esc to cancel'])
  const [press, notePane, draft] = [vi.fn(), vi.fn(), { begun: false }]
  const statusOf = vi.fn(() => 'waiting')
  const willContinue = vi.fn(() => false)
  const noteRefusal = vi.fn(() => true)
  const harness = createEvents<Record<string, unknown[]>>('harness')
  const attention = new AttentionQueue(systemClock)
  const deps = {
    settings: testSettings({ limitFallbackMode, limitAutoResume: true, limitWaitThresholdMin: 0 }),
    shell: { broadcast() {} },
    terminals: { ...terminals, has: () => true, notePane, mirror: { on() {}, rows }, output: { launchOf() {} } },
    network: { accountOfPane() {}, codexLoginOfPane() {}, reachOf: async () => 'closed' },
    harness: {
      ...harness,
      statusOf,
      prompts: { hasDraft: () => draft.begun },
      attention,
    },
    limits: {
      candidates: () => places,
      check: async () => ({ status: 'available', checkedAt: Date.now() }),
      noteRefusal,
    },
    conversations: { on() {}, panes: { paneSession: () => link } },
    paneHands: { press },
    handoffs: { seeds: { willContinue, dropSeed() {} } },
  }
  const { isWaiting, goesOn, requests, quit } = createLimitFallback(deps as unknown as LimitFallbackDeps)
  end = async () => void (await Promise.all(quit.saves.map(({ run }) => run())))
  const offer = () => requests['limits:fallbackList']()[0]
  const tellAnew = async () => {
    // The file is not read all the time.
    await vi.advanceTimersByTimeAsync(5000)
    harness.emit('status', { paneId: 'p', status: 'waiting' }, 'codex')
  }
  const toldAnew = async () => {
    await tellAnew()
    await settled(() => expect(offer()?.status).toBe('ready'))
  }
  const seen = { rows, press, notePane, noteRefusal, attention, isWaiting, goesOn, statusOf, willContinue, offer }
  return { ...seen, agentSessionId, link, terminals, harness, draft, requests, tellAnew, toldAnew }
}

test('a Codex that starts anew in another account is not held to the limit that its conversation tells of', async () => {
  const { noteRefusal, tellAnew, offer, isWaiting } = createCodexPane('ask')
  noteRefusal.mockReturnValueOnce(false)
  await tellAnew()
  await settled(() => expect(noteRefusal).toHaveBeenCalled())
  expect([offer(), isWaiting('p')]).toEqual([undefined, false])
})

test.each([
  ['its status', 'status', [{ paneId: 'p', status: 'working' }, 'codex']],
  ['its session file', 'turnBegan', ['p']],
] as const)(
  'a limit outlives the late news that its turn began, until %s tells of another turn',
  async (_, event, news) => {
    const { link, harness, noteRefusal, isWaiting, offer, tellAnew, toldAnew } = createCodexPane('ask')
    await toldAnew()
    const told = offer()?.id
    harness.emit(event, ...news)
    noteRefusal.mockClear()
    await tellAnew()
    await settled(() => expect(noteRefusal).toHaveBeenCalled())
    expect([offer()?.id, isWaiting('p')]).toEqual([told, true])

    const file = `${await recentCodexRollout(link.storeEnv.CODEX_HOME, link.sessionId)}`
    appendFileSync(file, `${JSON.stringify({ type: 'event_msg', payload: { type: 'task_started', turn_id: 't2' } })}\n`)
    harness.emit(event, ...news)
    await settled(() => expect([offer(), isWaiting('p')]).toEqual([undefined, false]))
  },
)

test('an OpenCode that goes on by itself after the reset is offered no other program any more', () => {
  const { link, harness, offer } = createCodexPane('ask')
  link.provider = 'opencode'
  harness.emit('opencodeLimit', 'p', 'До 17:00')
  expect(offer()).toMatchObject({ limit: { text: 'До 17:00' } })
  harness.emit('status', { paneId: 'p', status: 'working' }, 'opencode')
  expect(offer()).toBeUndefined()
})

test('a user without whose VPN a pane does not go on after the reset is called anew, and reads so there', async () => {
  const { attention, notePane, toldAnew } = createCodexPane('ask')
  const news: string[] = []
  attention.initAttention({
    broadcast() {},
    pushed: ({ text }, isNews) => isNews && news.push(text),
    goesOn() {},
  })
  await toldAnew()
  expect(news).toHaveLength(1)

  const heldUp = expect.stringContaining('нет VPN')
  await settled(() => {
    vi.advanceTimersByTime(60_000)
    expect(notePane.mock.calls).toEqual([['p', heldUp]])
  })
  expect(news.slice(1)).toEqual([heldUp])
})

test('a training that the agent has begun in another folder keeps its conversation from moving by itself', async () => {
  const looks = [
    vi.spyOn(platform as Required<typeof platform>, 'computingIn'),
    vi.spyOn(platform as Required<typeof platform>, 'hasEnvironment'),
  ] as const
  onTestFinished(() => {
    for (const look of looks) look.mockRestore()
  })
  const training = { pid: 7, name: 'python' } as ComputingProcess
  looks[0].mockImplementation(async (folder) => (isInside(folder, '/data/runs') ? [training] : []))
  looks[1].mockImplementation(async (pid, marks) => pid === 7 && marks.includes('YELTO_PANE_ID=p'))
  const { notePane, toldAnew } = createCodexPane('auto', [{ kind: 'account', provider: 'claude', label: 'Claude' }])
  await toldAnew()
  await vi.advanceTimersByTimeAsync(15_000)
  await settled(() => expect(notePane).toHaveBeenCalledWith('p', expect.stringContaining('ещё выполняется python')))
})

test.each([
  ['outlives a restart', 'ask', true],
  ['is decided on anew where the conversation may move', 'auto', false],
] as const)('a wait of Codex %s, and is not armed again once called off', async (_, mode, stays) => {
  const { agentSessionId, terminals, press, draft, isWaiting, requests, offer, toldAnew } = createCodexPane(mode)
  const restart = (hours = 0) => {
    terminals.emit('exited', { paneId: 'p', exitCode: 0, asked: true })
    vi.setSystemTime(Date.now() + hours * 3_600_000)
    expect([isWaiting('p'), offer()]).toEqual([false, undefined])
    terminals.emit('spawned', { options: { paneId: 'p', agentSessionId } })
  }

  await toldAnew()
  expect(isWaiting('p')).toBe(true)
  restart()
  expect(isWaiting('p')).toBe(stays)
  await toldAnew()
  expect(isWaiting('p')).toBe(true)

  // A program that waits by itself too is told as well, unless the user's text in its line is in the way.
  draft.begun = true
  requests['limits:fallbackCancelWait']('p', `${offer()?.id}`)
  expect([press.mock.calls, offer()?.error]).toEqual([[], expect.stringContaining('нажмите там Esc')])
  draft.begun = false
  requests['limits:fallbackWait']('p', `${offer()?.id}`)
  expect(offer()?.error).toBeUndefined()
  requests['limits:fallbackCancelWait']('p', `${offer()?.id}`)
  expect([press.mock.calls, offer()?.error]).toEqual([[['p', '\x1b']], undefined])
  restart()
  await toldAnew()
  expect(isWaiting('p')).toBe(false)

  // Who comes back to the pane only after the reset goes on himself.
  requests['limits:fallbackWait']('p', `${offer()?.id}`)
  expect(isWaiting('p')).toBe(true)
  restart(1)
  expect(isWaiting('p')).toBe(false)
})

test('a program that waits for the reset by itself may end: the pane still goes on then, if it has said so', async () => {
  const place: LimitCandidateSpec = { kind: 'account', provider: 'codex', accountId: 'codex:other', label: 'Codex' }
  const pane = createCodexPane('ask', [place])
  const { agentSessionId, terminals, rows, statusOf, willContinue, draft, requests, isWaiting, offer, toldAnew } = pane
  const waitsAtEnd = () => {
    terminals.emit('ending', 'p')
    return isWaiting('p')
  }
  await toldAnew()
  expect(isWaiting('p')).toBe(false)
  rows.mockReturnValueOnce(['❯ ', '  ? for shortcuts'])
  expect(waitsAtEnd()).toBe(false)
  // It was killed, and only its last screen is left.
  statusOf.mockReturnValue('idle')
  expect(waitsAtEnd()).toBe(false)
  statusOf.mockReturnValue('waiting')
  // The user has had the conversation moved, and the next program goes on at once.
  willContinue.mockReturnValueOnce(true)
  expect(waitsAtEnd()).toBe(false)
  expect([waitsAtEnd(), offer()?.waitAt]).toEqual([true, expect.any(Number)])
  terminals.emit('exited', { paneId: 'p', exitCode: 0, asked: true })
  terminals.emit('spawned', { options: { paneId: 'p', agentSessionId } })
  expect(isWaiting('p')).toBe(true)

  // The user's text in its line keeps the program's own wait, though he has called it off.
  await toldAnew()
  draft.begun = true
  requests['limits:fallbackCancelWait']('p', `${offer()?.id}`)
  requests['limits:fallbackDismiss']('p', `${offer()?.id}`)
  rows.mockReturnValue(["■ You've hit your usage limit. Try again at 11:59 PM.", ...rows()])
  expect(waitsAtEnd()).toBe(false)
})

test('a pane goes on later as long as its program waits for the reset by itself, but not when that was killed', () => {
  const { rows, statusOf, isWaiting, goesOn } = createCodexPane('ask')
  expect([isWaiting('p'), goesOn('p')]).toEqual([false, true])
  statusOf.mockReturnValue('idle')
  expect(goesOn('p')).toBe(false)
  statusOf.mockReturnValue('waiting')
  rows.mockReturnValue(['  automatic continue cancelled', '❯ '])
  expect(goesOn('p')).toBe(false)
})

test.each([
  ['shown', () => {}],
  ['closed', (dismiss: () => void) => dismiss()],
])('Escape ends the wait, whose offer is %s, only where the program says that it ends its own', async (_, see) => {
  const { rows, press, draft, terminals, requests, isWaiting, offer, toldAnew } = createCodexPane('ask')
  await toldAnew()
  see(() => requests['limits:fallbackDismiss']('p', `${offer()?.id}`))
  const waitsAfter = (key: string) => {
    terminals.emit('input', 'p', key)
    return isWaiting('p')
  }
  rows.mockReturnValueOnce(['❯ ', '  ? for shortcuts'])
  expect(waitsAfter('\x1b')).toBe(true)
  draft.begun = true
  expect(waitsAfter('\x1b')).toBe(true)
  draft.begun = false
  expect(waitsAfter('\x1b[A')).toBe(true)
  expect(waitsAfter('\x1b')).toBe(false)
  // The program has that key already.
  expect([press.mock.calls, offer()?.waitAt]).toEqual([[], undefined])
  await requests['limits:fallbackRefresh']('p', `${offer()?.id}`)
  expect(isWaiting('p')).toBe(false)
})
