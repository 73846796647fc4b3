import { beforeEach, expect, test, vi } from 'vitest'
import type { PaneLink } from '#main/programs/conversations'
import { emptyPlan } from '#shared/programs/conversations'
import type { LimitCandidateSpec, LimitNotice } from '#shared/programs/limits'
import { createLimitHandoff } from './limit-handoff.ts'

const LIMIT: LimitNotice = { kind: 'weekly', source: 'hook', text: 'Limit', resetsAt: 7 }
const OPUS: LimitCandidateSpec = { provider: 'claude', kind: 'model', label: 'Opus', model: 'opus' }
const SECOND: LimitCandidateSpec = { provider: 'claude', kind: 'account', label: 'Второй', accountId: 'second' }
const CODEX: LimitCandidateSpec = { provider: 'codex', kind: 'provider', label: 'Codex' }
const CODEX_2: LimitCandidateSpec = { ...CODEX, accountId: 'team' }

let pane: PaneLink | undefined
let isAtWork: boolean
let messages: number
let log: unknown[][]
const seeds = { stashSeed: vi.fn(), dropSeed: vi.fn(), willContinue: () => false }
const handoff = vi.fn(async () => ({
  ok: true,
  conversationId: 'c',
  provider: 'codex' as const,
  sessionId: 'new',
  messages: 1,
  warnings: [],
  patch: { agent: 'codex' as const, agentSessionId: 'new', resume: true },
}))

const go = createLimitHandoff({
  pane: () => pane,
  conversations: {
    prepareHandoffRequest: async (raw) => ({ ...(raw as { paneId: string; to: 'codex' }), customCommand: 'own' }),
    planHandoff: async () => ({
      ...emptyPlan('c', { provider: 'codex', level: 'digest', verifiedAgainst: 'n/a' }),
      ok: true,
      messages,
    }),
    handoff,
  },
  handoffs: { seeds: seeds as never, accountStoreEnv: ({ accountId }) => ({ CODEX_HOME: `/${accountId}` }) },
  async changePane(...change) {
    log.push(change)
    return true
  },
  isAtWork: () => isAtWork,
  setOptions: async (change) => log.push(['setOptions', change]),
})

beforeEach(() => {
  vi.clearAllMocks()
  pane = { paneId: 'p', provider: 'claude', sessionId: 's', conversationId: 'c', cwd: '/w', spawnAt: 1 }
  isAtWork = false
  messages = 3
  log = []
})

test.each([
  ['another model', OPUS, { model: 'opus', changedAtLimit: 'model' }],
  ['another account', SECOND, { accountId: 'second', changedAtLimit: 'accountId' }],
])('%s goes on in the same session', async (_, candidate, options) => {
  expect(await go('p', candidate, LIMIT)).toMatchObject({ restarted: true, handoff: { sessionId: 's', messages: 0 } })
  expect(log).toEqual([['setPaneOpts', { paneId: 'p', ...options, restart: true }]])
  const seed = { agentSessionId: 's', seedPrompt: 'Продолжай', seedReadyRequired: true }
  expect(seeds.stashSeed).toHaveBeenCalledWith('p', expect.objectContaining(seed))
  expect(handoff).not.toHaveBeenCalled()
})

test.each([
  ['the other program', 'claude', CODEX, { accountId: '', effort: '' }, false],
  ['another account of Codex', 'codex', CODEX_2, { accountId: 'team' }, true],
] as const)('%s gets a copy of the conversation', async (_, provider, candidate, options, crossAccount) => {
  pane = { ...pane!, provider }
  await go('p', candidate, LIMIT)
  expect(handoff).toHaveBeenCalledWith(
    expect.objectContaining({
      fork: true,
      purpose: 'continue',
      crossAccount,
      customCommand: undefined,
      env: { CODEX_HOME: `/${candidate.accountId}` },
      reason: { kind: 'limit', provider, text: 'Limit', resetsAt: 7 },
    }),
  )
  expect(log).toEqual([
    ['setOptions', { paneId: 'p', changedAtLimit: 'accountId', ...options }],
    [
      'switchPaneAgent',
      { paneId: 'p', agent: 'codex', patch: expect.objectContaining({ accountId: options.accountId }) },
    ],
  ])
  expect(seeds.stashSeed.mock.calls[0]?.[1]).toMatchObject({ agentSessionId: 'new', seedReadyRequired: true })
})

test.each<[string, Partial<PaneLink> | undefined, LimitCandidateSpec, number, string]>([
  ['a closed pane', undefined, CODEX, 3, 'Панель уже закрыта.'],
  ['a pooled pane', { storeEnv: { YELTO_CLAUDE_TERMINAL_POOL: '1' } }, CODEX, 3, 'Claude Pool управляет'],
  ['a pane without a session', { sessionId: '' }, SECOND, 3, 'У панели нет сессии Claude'],
  ['another program’s model', { provider: 'codex' }, OPUS, 3, 'Смена модели возможна только'],
  ['a conversation without a request', {}, CODEX, 0, 'Нет сохранённого запроса для продолжения.'],
])('%s stays as it is', async (_, facts, candidate, count, reason) => {
  pane = facts && { ...pane!, ...facts }
  messages = count
  await expect(go('p', candidate, LIMIT)).rejects.toThrow(reason)
  expect([log, handoff.mock.calls, seeds.stashSeed.mock.calls]).toEqual([[], [], []])
})

test.each([
  ['another program', { provider: 'codex', sessionId: '' }, 'В панели уже другая беседа'],
  ['another conversation', { sessionId: 'other' }, 'В панели уже другая беседа'],
  ['a new turn', {}, 'Агент в панели снова работает'],
] as const)('%s that has begun in the pane during the move is not cut off', async (_, begun, reason) => {
  const moved = await handoff()
  handoff.mockImplementationOnce(async () => {
    pane = { ...pane!, ...begun, spawnAt: 2 }
    isAtWork = true
    return moved
  })
  await expect(go('p', CODEX, LIMIT)).rejects.toThrow(reason)
  expect([log, seeds.stashSeed.mock.calls]).toEqual([[], []])
})
