import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import type { Harness } from '#main/programs/harness'
import { createPaneHands } from '#main/programs/pane-hands'
import { createTestTerminals, until } from '#main/programs/terminals/testing'
import { createEvents } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import { createRenewal, type RenewalDeps } from './subsystem.ts'

test('agents that a closed network cuts off end at once and go on by the new way; terminals are only told', async () => {
  const network = createEvents<{ choicesChanged: [] }>('network')
  const statuses: Record<string, AgentStatus> = {
    busy: 'working',
    asks: 'waiting',
    free: 'idle',
    refused: 'working',
    ssh: 'working',
  }
  let asking: string | undefined = 'asks'
  const agents = Object.keys(statuses).map((paneId) => ({ paneId, agent: 'claude' }))
  const steps: string[] = []
  const goingOn: string[] = []
  const deps = {
    network: {
      on: network.on,
      panesBehind: () => [],
      panesCutOff: () => [...agents, { paneId: 'sh', agent: 'shell' }],
    },
    terminals: {
      kill: (paneId: string) => {
        steps.push(`kill ${paneId}`)
        if (renewal.goesOn(paneId)) goingOn.push(paneId)
        // What the agent did is known only as long as it runs.
        statuses[paneId] = 'idle'
        if (paneId === asking) asking = undefined
      },
      isEnding: () => true,
      notePane: vi.fn(),
      on: () => () => {},
    },
    harness: {
      on: () => () => {},
      statusOf: (paneId: string) => statuses[paneId],
      isGuessed: (paneId: string) => paneId === 'ssh',
      awaitsAnswer: (paneId: string) => paneId === asking,
      prompts: { begunText: () => '', asksHuman: () => false },
      queuedIn: async () => [],
    },
    paneHands: {
      on: () => () => {},
      expect: () => () => {},
      ending: async () => () => {},
      ensure: async (paneId: string) => ({ ok: paneId !== 'refused' }),
      submit: async (paneId: string, text: string) => {
        steps.push(`${paneId}: ${text}`)
        return { ok: true }
      },
    },
  } as unknown as RenewalDeps
  const renewal = createRenewal(deps)
  network.emit('choicesChanged')
  expect(steps).toEqual(['kill busy', 'kill asks', 'kill free', 'kill refused', 'kill ssh'])
  await vi.waitFor(() => expect(steps).toHaveLength(7))
  expect(steps.slice(5)).toEqual([expect.stringMatching(/^busy: Продолж/), expect.stringMatching(/^asks: Продолж/)])
  expect(goingOn).toEqual(['busy', 'asks', 'refused'])
  await vi.waitFor(() => expect(goingOn.filter(renewal.goesOn)).toEqual([]))
  const told = new Map(vi.mocked(deps.terminals.notePane).mock.calls.map(([paneId, text]) => [paneId, text]))
  expect(told.get('sh')).toContain('ходит в сеть напрямую')
  expect(['busy', 'ssh'].map((paneId) => told.get(paneId)?.includes('Беседа сохранится'))).toEqual([true, false])
})

test('who goes on himself in an agent that starts anew does not have it go on with the old task too', async () => {
  const network = createEvents<{ choicesChanged: [] }>('network')
  const terminals = createEvents<{ input: [paneId: string, data: string, typesText: boolean] }>('terminals')
  let isAsked = true
  const expected = { over: vi.fn() }
  const notePane = vi.fn()
  const submit = vi.fn(
    (_paneId: string, _text: string, { signal }: { signal: AbortSignal }) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve({ ok: false, reason: 'остановлено' }))),
  )
  createRenewal({
    network: { on: network.on, panesCutOff: () => [{ paneId: 'p', agent: 'claude' }] },
    terminals: { on: terminals.on, isEnding: () => true, kill() {}, notePane },
    harness: {
      on: () => () => {},
      statusOf: () => 'working',
      isGuessed: () => false,
      awaitsAnswer: () => false,
      prompts: { begunText: () => '', asksHuman: () => isAsked },
      queuedIn: async () => [],
    },
    paneHands: {
      on: () => () => {},
      expect: () => expected.over,
      ending: async () => () => {},
      ensure: async () => ({ ok: true }),
      submit,
    },
  } as unknown as RenewalDeps)
  network.emit('choicesChanged')
  await vi.waitFor(() => expect(submit).toHaveBeenCalled())
  const { signal } = submit.mock.calls[0]![2]
  // He answers what the program asks at its start.
  terminals.emit('input', 'p', '1', true)
  isAsked = false
  terminals.emit('input', 'other', 'a', true)
  expect([signal.aborted, expected.over.mock.calls.length]).toEqual([false, 0])
  terminals.emit('input', 'p', 'сначала тесты', true)
  await vi.waitFor(() => expect(expected.over).toHaveBeenCalledOnce())
  expect(notePane).toHaveBeenCalledExactlyOnceWith('p', expect.stringContaining('Беседа сохранится'))
})

test('an agent that was cut off is followed by a new one, which gets what the user was just typing, and he hears what has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'renewal-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const terminals = createTestTerminals([])
  onTestFinished(async () => {
    await terminals.shutdown()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  const customCommand = 'trap "sleep 0.3; exit" HUP TERM; echo up; while :; do sleep 0.1; done'
  const pane = { paneId: 'p', workspaceId: 'w', cwd: folder, agent: 'custom', customCommand, cols: 80, rows: 24 }
  const start = () => terminals.requests['pty:spawn'](pane)
  const given = vi.fn()
  const ensurePane = ({ draft }: { draft?: string }) => {
    given(draft)
    start()
    return { ok: true, spawned: true } as const
  }
  const prompts = { begunText: () => 'чер' }
  const status = { on: () => () => {}, statusOf: () => 'idle', isGuessed: () => false, awaitsAnswer: () => false }
  const queuedIn = async () => ['сначала тесты']
  const harness = { ...status, prompts, queuedIn } as unknown as RenewalDeps['harness']
  const paneHands = createPaneHands({
    runsIn: async () => 'vite',
    shell: { inPage: fakePage({ ensurePane }) },
    terminals,
    harness: { ...harness, prompts: {} as Harness['prompts'] },
  })
  const { on, emit } = createEvents<{ choicesChanged: [] }>('network')
  const panesCutOff = () => [{ paneId: 'p', agent: 'claude' }]
  const network = {
    on,
    panesBehind: () => [],
    panesCutOff,
    accountOfPane: () => undefined,
    getAccount: () => undefined,
  }
  createRenewal({ network, terminals, harness, paneHands, continuation: { restart: async () => true } })
  start()
  await until(() => terminals.mirror.screen('p').includes('up'))
  const started: string[] = []
  terminals.on('spawned', ({ options }) => started.push(options.paneId))
  emit('choicesChanged')
  // The old program is still ending.
  terminals.requests['pty:input']({ paneId: 'p', data: 'новик', binary: false })
  await until(() => started.length > 0)
  expect(given).toHaveBeenCalledWith('сначала тесты\nчерновик')
  expect(terminals.has('p')).toBe(true)
  await until(() => terminals.mirror.screen('p').includes('завершилось и то, что здесь шло: vite'))
})

test('whose further account is signed out hears where to sign in: the program would send him to the main one', () => {
  const harness = createEvents<{ claudeHook: [post: object] }>('harness')
  const notePane = vi.fn()
  const deps = {
    network: {
      on: () => () => {},
      accountOfPane: (paneId: string) => paneId,
      getAccount: (name: string) => ({ name, builtin: name === 'main' }),
    },
    terminals: { notePane },
    harness,
  } as unknown as RenewalDeps
  createRenewal(deps)
  const fail = (paneId: string, lastAssistantMessage: string) =>
    harness.emit('claudeHook', { paneId, event: 'StopFailure', lastAssistantMessage })
  const refused = 'Please run /login · API Error: 401 Invalid bearer token'
  fail('main', refused)
  fail('work', 'Please run /login · API Error: 403 Request not allowed')
  expect(notePane).not.toHaveBeenCalled()
  fail('work', refused)
  expect(notePane).toHaveBeenCalledExactlyOnceWith('work', expect.stringContaining('«work»'))
})

test('agents that the user has start anew go on with their turns; one that we do not know only starts', async () => {
  const change = vi.fn(async () => true)
  const restart = vi.fn(async (paneId: string) => paneId !== 'left')
  const on = () => () => {}
  const { requests } = createRenewal({
    network: { on, panesBehind: () => ['busy', 'left', 'ssh'] },
    harness: { on, isGuessed: (paneId: string) => paneId === 'ssh' },
    paneHands: { change },
    continuation: { restart },
  } as unknown as RenewalDeps)
  expect(await requests['panes:renew']()).toBe(2)
  expect(restart.mock.calls).toEqual([['busy'], ['left']])
  expect(change).toHaveBeenCalledExactlyOnceWith('respawnPane', { paneId: 'ssh' })
})
