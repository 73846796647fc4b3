import { expect, test } from 'vitest'
import type { PaneLink } from '#main/programs/conversations'
import { isContinuation } from '#shared/programs/harness'
import type { ProviderAvailability } from '#shared/programs/limits'
import { type FireWaitDeps, fireLimitWait } from './fire-wait.ts'

const pane: PaneLink = { paneId: 'p', provider: 'codex', sessionId: 's', conversationId: 'c', cwd: '/w', spawnAt: 1 }
const wait = { paneId: 'p', provider: 'codex' as const, sessionId: 's', conversationId: 'c', fireAt: 1 }
const free: ProviderAvailability = { provider: 'codex', status: 'available', message: '', checkedAt: 1, limits: [] }
const IDLE = ['› Ask Codex to do anything', '', '  gpt-6 default · /w']
const LIMIT_MENU = [
  'What do you want to do?',
  '',
  '❯ 1. Stop and wait for limit to reset',
  '  2. Upgrade your plan',
  '',
  'Enter to confirm · Esc to cancel',
]
const later = Date.now() + 3_600_000
const refused = async () => ({ ok: false as const, reason: 'нет' })

test.each<[string, Partial<FireWaitDeps & { attempts: number; text: string }>, object]>([
  ['is ready', {}, { status: 'done' }],
  ['works for a goal', { continuation: () => '/goal resume', text: '/goal resume' }, { status: 'done' }],
  ['does not run yet', { isRunning: () => false }, { status: 'retry' }],
  [
    'was closed',
    { isRunning: () => false, raise: async () => ({ ok: false, reason: 'терминал уже закрыт', closed: true }) },
    { status: 'drop' },
  ],
  ['is not known yet', { pane: () => undefined }, { status: 'retry' }],
  ['runs another session', { pane: () => ({ ...pane, sessionId: 'other' }) }, { status: 'drop' }],
  ['went on meanwhile', { standsStill: async () => false }, { status: 'drop' }],
  ['cannot reach its model service yet', { reachOf: async () => 'unserved' }, { status: 'retry' }],
  ['may have a way that we do not see', { reachOf: async () => 'unserved', attempts: 5 }, { status: 'done' }],
  [
    'may not go out without a VPN',
    { reachOf: async () => 'closed', attempts: 5 },
    { status: 'retry', heldBy: 'network' },
  ],
  [
    'could not even start without a VPN',
    { isRunning: () => false, reachOf: async () => 'closed', raise: () => Promise.reject(new Error('started')) },
    { status: 'retry', heldBy: 'network' },
  ],
  [
    'has another limit',
    { check: async () => ({ ...free, status: 'exhausted', retryAt: later }) },
    { status: 'retry', at: later + 60_000 },
  ],
  [
    'would go on for credits',
    { check: async () => ({ ...free, status: 'available-paid', retryAt: later }) },
    { status: 'retry', at: later + 60_000 },
  ],
  [
    'would go on through the model router, for money',
    { check: async () => ({ ...free, status: 'available-paid' }) },
    { status: 'retry', heldBy: 'price' },
  ],
  ['cannot be checked', { check: () => Promise.reject(new Error('offline')) }, { status: 'done' }],
  ['is at work', { statusOf: () => 'working' }, { status: 'retry' }],
  ['asks something', { rows: () => ['Do you trust this folder?', '› 1. Yes'] }, { status: 'retry' }],
  ['asks what to do about the limit', { rows: () => LIMIT_MENU }, { status: 'retry' }],
  ['holds a draft', { submit: refused }, { status: 'retry' }],
])('a pane that %s', async (_, { attempts, text = 'Продолжай', ...facts }, outcome) => {
  const typed: string[] = []
  const pressed: unknown[] = []
  const resumed: string[] = []
  const deps: FireWaitDeps = {
    pane: () => pane,
    isRunning: () => true,
    raise: async () => ({ ok: true }),
    standsStill: async () => true,
    reachOf: async () => 'served',
    check: async () => free,
    statusOf: () => 'idle',
    rows: () => IDLE,
    continuation: () => 'Продолжай',
    submit: async (_paneId, text) => ({ ok: typed.push(text) > 0 }) as { ok: true },
    async press(_paneId, keys) {
      pressed.push(keys)
      return { ok: true }
    },
    resumed: (paneId) => resumed.push(paneId),
    ...facts,
  }
  expect(
    await fireLimitWait(deps, { ...wait, resetsAt: 1, armedAt: 1, attempts }, new AbortController().signal),
  ).toEqual(outcome)
  const done = 'status' in outcome && outcome.status === 'done'
  expect([typed, resumed]).toEqual(done ? [[text], ['p']] : [[], []])
  // Else whoever waits for the answer to the task would hear no more of it.
  expect(typed.every(isContinuation)).toBe(true)
  expect(pressed).toEqual(deps.rows('p') === LIMIT_MENU ? ['\x1b'] : [])
})
