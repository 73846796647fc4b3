import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakePage } from '#bridge/testing'
import type { Harness } from '#main/programs/harness'
import { createPaneHands } from '#main/programs/pane-hands'
import { createTestTerminals, until } from '#main/programs/terminals/testing'
import { createEvents } from '#shared/base'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createRenewal, type RenewalDeps } from './subsystem.ts'

test('agents that a closed network cuts off start anew, or with the next choice where they have no way; terminals are only told', async () => {
  const network = createEvents<{ choicesChanged: [] }>('network')
  const terminals = createEvents<{ spawned: [launch: { options: { paneId: string } }] }>('terminals')
  const steps: string[] = []
  const told = new Map<string, string>()
  let cutOff = ['agent', 'ssh', 'ending', 'sh']
  let hasWay = false
  createRenewal({
    network: {
      on: network.on,
      choices: () => '',
      panesCutOff: () => cutOff.map((paneId) => ({ paneId, agent: paneId === 'sh' ? 'shell' : 'claude' })),
    },
    terminals: {
      on: terminals.on,
      isEnding: (paneId: string) => paneId === 'ending',
      kill: (paneId: string) => steps.push(`kill ${paneId}`),
      notePane: (paneId: string, text: string) => told.set(paneId, text),
    },
    harness: {
      on: () => () => {},
      isGuessed: (paneId: string) => paneId === 'ssh',
      prompts: { begunText: () => '' },
      queuedIn: async () => [],
    },
    paneHands: {
      ending: async () => () => {},
      async ensure(paneId: string) {
        steps.push(`start ${paneId}`)
        return { ok: hasWay }
      },
    },
    // What the agent did is known only as long as it runs.
    continuation: { keepTurn: (paneId: string) => steps.push(`keep ${paneId}`) },
  } as unknown as RenewalDeps)
  network.emit('choicesChanged')
  expect(steps.splice(0)).toEqual(['agent', 'ssh'].flatMap((id) => [`keep ${id}`, `kill ${id}`]))
  await vi.waitFor(() => expect(steps).toEqual(['start agent', 'start ssh']))
  expect(told.get('sh')).toContain('ходит в сеть напрямую')
  expect(['agent', 'ssh'].map((paneId) => told.get(paneId)?.includes('Беседа сохранится'))).toEqual([true, false])

  cutOff = []
  hasWay = true
  // The user has started this one himself.
  terminals.emit('spawned', { options: { paneId: 'ssh' } })
  network.emit('choicesChanged')
  network.emit('choicesChanged')
  expect(steps.slice(2)).toEqual(['start agent'])
})

test('an agent that could not start without the VPN starts when that is there', async () => {
  const network = createEvents<{ vpnBack: [paneId: string] }>('network')
  const ensure = vi.fn(async () => ({ ok: true }))
  const on = () => () => {}
  const deps = {
    network: { on: network.on, choices: () => '' },
    terminals: { on },
    harness: { on },
    paneHands: { ensure },
  }
  createRenewal(deps as unknown as RenewalDeps)
  network.emit('vpnBack', 'p')
  expect(ensure).toHaveBeenCalledExactlyOnceWith('p', undefined)
})

test('an agent whose start is refused while the user chooses another way starts by that one', async () => {
  const network = createEvents<{ choicesChanged: [] }>('network')
  let choices = 'no proxy'
  const tried: string[] = []
  createRenewal({
    network: { on: network.on, choices: () => choices, panesCutOff: () => [{ paneId: 'p', agent: 'claude' }] },
    terminals: { on: () => () => {}, isEnding: () => false, kill() {}, notePane() {} },
    harness: {
      on: () => () => {},
      isGuessed: () => false,
      prompts: { begunText: () => '' },
      queuedIn: async () => [],
    },
    paneHands: {
      ending: async () => () => {},
      async ensure() {
        tried.push(choices)
        choices = 'a proxy'
        return { ok: tried.length > 1 }
      },
    },
    continuation: { keepTurn() {} },
  } as unknown as RenewalDeps)
  network.emit('choicesChanged')
  await vi.waitFor(() => expect(tried).toEqual(['no proxy', 'a proxy']))
})

test('an agent that was cut off is followed by a new one, which gets what the user was just typing, and he hears what has ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'renewal-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const terminals = createTestTerminals([])
  onTestFinished(async () => {
    await terminals.shutdown()
    vi.unstubAllEnvs()
    removeFolder(folder)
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
  const harness = { ...status, prompts, queuedIn } as unknown as Harness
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
    choices: () => '',
    panesBehind: () => [],
    panesCutOff,
    accountOfPane: () => undefined,
    getAccount: () => undefined,
  }
  const continuation = { restart: async () => true, keepTurn() {} }
  createRenewal({ network, terminals, harness, paneHands, continuation })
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
    terminals: { on: () => () => {}, notePane },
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
    terminals: { on },
    harness: { on, isGuessed: (paneId: string) => paneId === 'ssh' },
    paneHands: { change },
    continuation: { restart },
  } as unknown as RenewalDeps)
  expect(await requests['panes:renew']()).toBe(2)
  expect(restart.mock.calls).toEqual([['busy'], ['left']])
  expect(change).toHaveBeenCalledExactlyOnceWith('respawnPane', { paneId: 'ssh' })
})
