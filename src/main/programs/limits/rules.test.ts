import { expect, test } from 'vitest'
import type { LimitCandidateSpec, LimitItem } from '#shared/programs/limits'
import { type CandidateDeps, type LimitedPane, limitCandidates } from './availability/candidates.ts'
import { assessAvailability } from './availability/judgement.ts'
import { aggregateClaudeLimits } from './claude/pool.ts'
import { normalizeUsage, retryAfterMs } from './claude/usage.ts'
import { normalizeCodexRateLimits } from './codex/rate-limits.ts'

const NOW = Date.parse('2026-05-01T12:00:00Z')
const HOUR = 3_600_000
const iso = (ms: number) => new Date(ms).toISOString()
const brief = (items: LimitItem[]) =>
  items.map(({ kind, label, percent, severity }) => `${kind} ${label} ${percent} ${severity}`)

const window = (usedPercent: number, windowDurationMins: number, resetsAt = (NOW + HOUR) / 1000) => ({
  usedPercent,
  windowDurationMins,
  resetsAt,
})

test.each([
  {
    name: 'one bucket',
    answer: { rateLimits: { primary: window(42, 300), secondary: window(104, 10_080) } },
    items: ['codex_codex_primary 5ч 42 normal', 'codex_codex_secondary Неделя 100 exceeded'],
  },
  {
    name: 'a second bucket with a name of its own',
    answer: {
      rateLimitsByLimitId: {
        codex: { limitName: 'codex', primary: window(80, 1440) },
        fast: { limitId: 'quick', limitName: ' Spark ', primary: window(1, 90), secondary: { usedPercent: 5 } },
        broken: null,
      },
      rateLimits: { primary: window(1, 300) },
    },
    items: ['codex_codex_primary 1д 80 warning', 'codex_quick_primary Spark · 90м 1 normal'],
  },
  {
    name: 'no bucket by id',
    answer: { rateLimitsByLimitId: {}, rateLimits: { primary: window(7, 0), secondary: window(7, 60) } },
    items: ['codex_codex_secondary 1ч 7 normal'],
  },
  { name: 'nonsense', answer: 'нет', items: [] },
])('limits of Codex: $name', ({ answer, items }) => {
  expect(brief(normalizeCodexRateLimits(answer))).toEqual(items)
})

test.each([
  {
    name: 'by window',
    answer: {
      five_hour: { utilization: 81, resets_at: iso(NOW) },
      seven_day: { utilization: 130 },
      seven_day_opus: { utilization: 5, resets_at: 'скоро' },
      seven_day_sonnet: null,
      extra_usage: { utilization: 50 },
    },
    items: ['session 5ч 81 warning', 'weekly_all Неделя 100 exceeded', 'weekly_scoped_seven_day_opus opus 5 normal'],
  },
  {
    name: 'as a list',
    answer: {
      limits: [
        { kind: 'session', percent: 3, is_active: true },
        { kind: 'weekly_scoped', percent: 97, severity: 'blocked', scope: { model: { display_name: 'Opus' } } },
        { kind: 'other', percent: 1 },
        { kind: 'weekly_all' },
        'нет',
      ],
    },
    items: ['session 5ч 3 normal', 'weekly_scoped Opus 97 blocked', 'other other 1 normal'],
  },
  { name: 'a bare list', answer: [{ kind: 'session', percent: 3 }], items: [] },
])('limits of Claude: $name', ({ answer, items }) => {
  expect(brief(normalizeUsage(answer))).toEqual(items)
})

test.each([
  ['7200', HOUR],
  ['30', 30_000],
  ['0', 0],
  ['', 0],
  ['завтра', 0],
  [new Date(NOW + 60_000).toUTCString(), 60_000],
])('Retry-After: %s', (header, ms) => {
  expect(retryAfterMs(header, NOW)).toBe(ms)
})

test('what is not known of a pooled account counts as used up', () => {
  const limits = (percent: number) =>
    normalizeUsage({ five_hour: { utilization: percent, resets_at: iso(NOW + percent * 1000) } })
  const pool = (available: boolean) =>
    aggregateClaudeLimits(
      [
        { id: 'primary', label: 'Основной ПК', available: true, limits: limits(30) },
        { id: 'laptop', label: 'Ноутбук', available, limits: limits(60) },
      ],
      NOW,
    )
  expect(pool(true)).toMatchObject([{ capacity: 200, percent: 45, severity: 'normal', resetsAt: NOW + 30_000 }])
  expect(pool(false)).toMatchObject([
    { partial: true, percent: 65, severity: 'unknown', accounts: [{}, { percent: 60 }] },
  ])
  expect(brief(aggregateClaudeLimits([], NOW))).toHaveLength(2)
})

const claude = { loggedIn: true, authMethod: 'claude.ai', apiProvider: 'firstParty', subscriptionType: 'max' }
const codex = { account: { type: 'chatgpt', planType: 'pro' }, requiresOpenaiAuth: true }
const session = (utilization: number, resets_at = iso(NOW + HOUR)) => ({ five_hour: { utilization, resets_at } })
const bucket = (more: object, percent = 10) => ({ rateLimits: { primary: window(percent, 300), ...more } })
const credits = { credits: { hasCredits: true } }

test.each([
  ['claude', { ...claude, loggedIn: false }, session(1), 'login-required', /^Войдите в Claude Code\.$/],
  ['claude', { ...claude, authMethod: 'api_key' }, session(1), 'subscription-required', /другой способ оплаты/],
  ['claude', { ...claude, subscriptionType: 'None' }, session(1), 'unknown', /тариф/],
  ['claude', { ...claude, subscriptionType: 'free' }, session(1), 'subscription-required', /нужна подписка/],
  ['claude', claude, session(1), 'available', /проверены/],
  ['claude', claude, session(100), 'exhausted', /тоже закончился/],
  ['claude', claude, session(50, iso(NOW - 1)), 'unknown', /актуальный остаток/],
  ['claude', claude, { seven_day_opus: { utilization: 1 } }, 'unknown', /Общий лимит/],
  ['claude', claude, { ...session(1), seven_day_opus: { utilization: 100 } }, 'available', /исчерпаны: opus\.$/],
  ['codex', {}, undefined, 'login-required', /Войдите в Codex/],
  ['codex', { account: { type: 'apiKey' } }, undefined, 'subscription-required', /другой способ оплаты/],
  ['codex', codex, bucket({ rateLimitReachedType: null }), 'available', /проверены\.$/],
  ['codex', codex, bucket({ rateLimitReachedType: 'primary' }), 'exhausted', /тоже закончился/],
  ['codex', codex, bucket({ rateLimitReachedType: 'primary', ...credits }), 'available-paid', /за кредиты/],
  ['codex', codex, { ...bucket({}, 100), ...credits }, 'available-paid', /за кредиты/],
  ['codex', codex, { rateLimits: credits }, 'available-paid', /не видны/],
  [
    'codex',
    codex,
    { rateLimitsByLimitId: { fast: { primary: window(100, 60) }, codex: { primary: window(1, 300) } } },
    'available',
    /исчерпаны: 1ч\.$/,
  ],
] as const)('whether %s can work: %o, %o', (provider, report, usage, status, message) => {
  const found = assessAvailability(provider, report, usage, NOW)
  expect(found).toMatchObject({ status, message: expect.stringMatching(message) })
  expect(found.retryAt).toBe(found.message.startsWith('Лимит ') ? NOW + HOUR : undefined)
})

const OPUS_IS_OUT = { ...session(1), seven_day_opus: { utilization: 100, resets_at: iso(NOW + 72 * HOUR) } }
const FABLE_IS_OUT = { ...session(1), seven_day_overage_included: { utilization: 100 } }
const SPARK_IS_OUT = {
  rateLimitsByLimitId: {
    codex: { primary: window(1, 300) },
    other: { limitName: 'GPT-6-Spark', primary: window(100, 300) },
  },
}
const ALL_BUT_SPARK = {
  rateLimitsByLimitId: {
    codex: { primary: window(100, 300) },
    other: { limitName: 'GPT-6-Spark', primary: window(1, 300) },
  },
}

test.each([
  ['claude', 'claude-opus-5-6[1m]', OPUS_IS_OUT, 'exhausted'],
  ['claude', 'Opus', OPUS_IS_OUT, 'exhausted'],
  ['claude', 'sonnet', OPUS_IS_OUT, 'available'],
  ['claude', 'fable', FABLE_IS_OUT, 'exhausted'],
  ['claude', 'sonnet', session(100), 'exhausted'],
  ['codex', 'gpt-6-spark', SPARK_IS_OUT, 'exhausted'],
  ['codex', 'gpt-6', SPARK_IS_OUT, 'available'],
  ['codex', 'gpt-6-spark', ALL_BUT_SPARK, 'available'],
  ['codex', '', ALL_BUT_SPARK, 'exhausted'],
] as const)('the limits of other models do not stop %s with "%s"', (provider, model, usage, status) => {
  const report = provider === 'claude' ? claude : codex
  expect(assessAvailability(provider, report, usage, NOW, model).status).toBe(status)
})

const account = (id: string, more: object = {}) => {
  const provider = id.startsWith('codex') ? ('codex' as const) : ('claude' as const)
  return { id, provider, name: id, builtin: false, proxyId: '', strict: false, ...more }
}
const ACCOUNTS = [
  account('claude:default', { builtin: true }),
  account('claude:router', { builtin: true }),
  account('claude:two', { secret: 'sealed' }),
  account('claude:signed-out'),
  account('codex:default', { builtin: true }),
  account('codex:two'),
  account('codex:signed-out'),
]
const told = ({ kind, label, accountId, model }: LimitCandidateSpec) =>
  [kind, label, accountId, model].filter((part) => part !== undefined).join(' | ')

test.each<{
  name: string
  pane: LimitedPane
  limit?: { kind: string; model?: string }
  deps?: Partial<CandidateDeps>
  found: string[]
}>([
  {
    name: 'Claude Code on its own account',
    pane: { provider: 'claude' },
    found: [
      'account | Claude · claude:two | claude:two',
      'provider | Codex · основной',
      'provider | Codex · codex:two | codex:two',
    ],
  },
  {
    name: "Claude Code on the policy's account",
    pane: { provider: 'claude' },
    deps: { claudeDefaultAccountId: 'claude:two', accounts: ACCOUNTS.slice(2, 3) },
    found: ['account | Claude · основной | claude:default', 'provider | Codex · основной'],
  },
  {
    name: 'a limit of one model',
    pane: { provider: 'claude', sessionId: 's', accountId: 'claude:two' },
    limit: { kind: 'model', model: 'Sonnet 5' },
    deps: { accounts: ACCOUNTS.slice(0, 3) },
    found: [
      'model | Claude · Opus (та же беседа) | claude:two | opus',
      'account | Claude · основной',
      'provider | Codex · основной',
    ],
  },
  {
    name: "a limit of one model on the policy's account",
    pane: { provider: 'claude', sessionId: 's' },
    limit: { kind: 'model', model: 'Opus' },
    deps: { claudeDefaultAccountId: 'claude:two', accounts: ACCOUNTS.slice(0, 3) },
    found: [
      'model | Claude · Sonnet (та же беседа) | claude:two | sonnet',
      'account | Claude · основной | claude:default',
      'provider | Codex · основной',
    ],
  },
  {
    name: 'Codex',
    pane: { provider: 'codex', accountId: 'codex:two' },
    found: [
      'account | Codex · основной',
      'provider | Claude · основной',
      'provider | Claude · claude:two | claude:two',
    ],
  },
  {
    name: "Claude Code by a command of the user's own, which can't go on with its conversation",
    pane: { provider: 'claude', sessionId: 's', accountId: 'claude:two', customCommand: 'claude --verbose' },
    limit: { kind: 'model', model: 'Opus' },
    found: ['provider | Codex · основной', 'provider | Codex · codex:two | codex:two'],
  },
  {
    name: "Codex by a command of the user's own",
    pane: { provider: 'codex', sessionId: 's', customCommand: 'codex --search' },
    limit: { kind: 'model', model: 'Spark' },
    found: [
      'account | Codex · codex:two | codex:two',
      'provider | Claude · основной',
      'provider | Claude · claude:two | claude:two',
    ],
  },
  {
    name: 'OpenCode',
    pane: { provider: 'opencode' },
    found: ['provider | Claude · основной', 'provider | Codex · основной'],
  },
  { name: 'another program', pane: { provider: 'gemini' }, found: [] },
])('where a pane at its limit may go on: $name', ({ pane, limit = { kind: 'session' }, deps, found }) => {
  const known = { accounts: ACCOUNTS, codexSignedIn: (id: string) => id === 'codex:two', claudeDefaultAccountId: '' }
  expect(limitCandidates(pane, { ...known, ...deps }, limit).map(told)).toEqual(found)
})
