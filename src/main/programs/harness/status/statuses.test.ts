import { beforeEach, expect, it } from 'vitest'
import { NOT_SERVED } from '#shared/programs/harness'
import type { ClaudeHookPost } from '../claude-hooks.ts'
import { hookMeansActivity, readClaudeHook } from './hook-post.ts'
import { AgentStatuses, isOpenQuestion } from './statuses.ts'
import { stopFailureNeedsHuman, stopFailureRetryKind } from './stop-failure.ts'

let now: number
let statuses: AgentStatuses

beforeEach(() => {
  now = 100_000
  statuses = new AgentStatuses(() => now)
})

const post = (event: string, firedAt = 0, more: Partial<ClaudeHookPost> = {}) =>
  readClaudeHook({ paneId: 'p', event, firedAt, ...more })
const hook = (...args: Parameters<typeof post>) => statuses.handleAgentHook(post(...args))

it('follows the turn of Claude Code', () => {
  expect(hook('UserPromptSubmit', 1000)).toEqual({
    paneId: 'p',
    status: 'working',
    event: 'UserPromptSubmit',
    ts: 100_000,
  })
  expect(hook('PreToolUse', 1100)).toBeUndefined()
  expect(hook('PermissionRequest', 2000)?.status).toBe('waiting')
  expect(hook('PostToolUse', 3499)).toBeUndefined() // fired in the background around the question
  expect(hook('PostToolUse', 3500)?.status).toBe('working')
  expect(hook('Stop', 4000, { hasBackgroundWork: true })).toBeUndefined()
  expect(hook('Stop', 5000)?.status).toBe('idle')
  expect(hook('Stop', 5001)).toBeUndefined()
  expect(hook('Notification', 6000, { notificationType: 'idle_prompt' })).toBeUndefined()
  expect(hook('Notification', 6001)?.status).toBe('waiting')
})

it('takes a limit that was reset while the computer slept for no question: the program waits for any prompt', () => {
  hook('StopFailure', 1000, { error: 'rate_limit' })
  const record = hook('Notification', 90_000, { notificationType: 'quota_auto_resume_stale' })
  expect(record).toMatchObject({ status: 'waiting', error: expect.stringContaining('сброшен') })
  expect(isOpenQuestion(record)).toBe(false)
})

it('keeps a question that follows another at once', () => {
  hook('PermissionRequest', 1000)
  expect(hook('PermissionRequest', 9000)).toBeUndefined()
  expect(hook('PostToolUse', 9100)).toBeUndefined() // that of the first one
  expect(statuses.agentStatusOf('p')).toBe('waiting')
})

it('keeps nothing of a pane that is gone', () => {
  const tables = Object.values(statuses).filter((table) => table instanceof Map || table instanceof Set)
  const holding = () => tables.filter((table) => table.has('p')).length
  hook('UserPromptSubmit', 1000, { transcriptPath: '/t.jsonl' })
  hook('PermissionRequest', 2000)
  statuses.handleAgentCompletion('p', 'claude', 'id', 'done')
  expect(holding()).toBeGreaterThan(4)
  statuses.clearAgentStatus('p')
  statuses.forget('p')
  expect(holding()).toBe(0)
})

it('drops what it can’t use', () => {
  expect(statuses.handleAgentHook(readClaudeHook(null))).toBeUndefined()
  expect(statuses.handleAgentHook(readClaudeHook({ paneId: 7, event: 'Stop' }))).toBeUndefined()
  expect(hook('SessionStart', 1)).toBeUndefined()
  expect(hook('Stop', 2, { subagent: true })).toBeUndefined()
  expect(statuses.getAgentStatuses()).toEqual([])
  expect(hook('PermissionRequest', 3, { subagent: true })?.status).toBe('waiting')
})

it('keeps the order in which hooks were fired', () => {
  hook('UserPromptSubmit', 1000)
  hook('Stop', 3000, { transcriptPath: '/t.jsonl' })
  expect(hook('PostToolUse', 2999)).toBeUndefined()
  expect(statuses.agentStatusOf('p')).toBe('idle')
  expect(statuses.getTranscriptPath('p')).toBe('/t.jsonl')
})

it('tells of a failed turn also when the failure of a sub-agent is reported before it', () => {
  hook('UserPromptSubmit', 1000)
  hook('StopFailure', 3003, { subagent: true, error: 'unknown' })
  expect(hook('StopFailure', 3000, { error: 'unknown' })).toMatchObject({
    status: 'waiting',
    error: expect.any(String),
  })
})

it('believes its hooks also after the clock was set back', () => {
  hook('PermissionRequest', 99_000)
  now = 50_000
  expect(hook('PostToolUse', 49_000)?.status).toBe('working')
  expect(hook('Stop', 49_500)?.status).toBe('idle')
  expect(hook('PostToolUse', 49_400)).toBeUndefined()
})

it('loses no end of a turn when the clock was set back by a moment', () => {
  hook('UserPromptSubmit', 99_900)
  now = 99_000
  hook('PreToolUse', 100_000) // fired before that
  now = 100_000
  expect(hook('Stop', 99_500)?.status).toBe('idle')
})

it.each([
  ['PreToolUse', 'PermissionRequest', 'waiting'],
  ['PostToolUse', 'Stop', 'idle'],
])('%s whose script started later than that of the next %s hides nothing', (tool, next, status) => {
  const posts = [post(tool, 2030), post(next, 2000)]
  for (const arriving of [posts, posts.toReversed()]) {
    statuses = new AgentStatuses(() => now)
    hook('UserPromptSubmit', 1000)
    for (const report of arriving) statuses.handleAgentHook(report)
    expect(statuses.agentStatusOf('p')).toBe(status)
  }
})

it('lets no late hook bring back a pane whose process has ended', () => {
  hook('UserPromptSubmit', 99_000)
  statuses.clearAgentStatus('p')
  expect(hook('PostToolUse', 99_999)).toBeUndefined()
  expect(statuses.getAgentStatuses()).toEqual([])
  expect(hook('UserPromptSubmit', 100_500)?.status).toBe('working')
})

it('counts every answer once', () => {
  hook('UserPromptSubmit', 1000)
  const record = statuses.handleAgentCompletion('p', 'claude', 'a1', ` ${'x'.repeat(5000)} `)
  expect(record).toMatchObject({
    status: 'idle',
    event: 'AgentTurnComplete',
    completion: { id: 'a1', agent: 'claude' },
  })
  expect(record?.completion?.text).toHaveLength(4000)
  expect([statuses.completedResponse('p').length, statuses.wholeResponse('p').length]).toEqual([4000, 5000])
  expect(statuses.handleAgentCompletion('p', 'claude', 'a1', 'x')).toBeUndefined()
  expect(statuses.handleAgentCompletion('p', 'claude', 'a2', '  ')).toBeUndefined()
  expect(hook('Stop', 2000)?.event).toBe('Stop') // after an answer the plain end is news
  expect(statuses.handleCodexStatus('p', 'idle')).toBeUndefined()

  for (let n = 0; n < 4096; n++) statuses.handleAgentCompletion('p', 'codex', `${n}`, 'x')
  expect(statuses.handleAgentCompletion('p', 'codex', '0', 'x')).toBeUndefined()
  expect(statuses.handleAgentCompletion('p', 'claude', 'a1', 'x')).toBeDefined()
})

it('repeats a failure and no other status', () => {
  const failed = { error: 'rate_limit' }
  expect(hook('StopFailure', 1, failed)).toMatchObject({ status: 'waiting', error: 'Кончился лимит подписки' })
  expect(hook('StopFailure', 2, failed)).toBeDefined()
  expect(hook('StopFailure', 3)).toMatchObject({ status: 'idle' })
  expect(statuses.handleHarnessStatus('p', 'idle', 'Interrupted')).toBeUndefined()
  expect(statuses.handleHarnessStatus('', 'idle', 'Interrupted')).toBeUndefined()
})

it.each([
  ['rate_limit', 'Yelto Router ограничил частоту', 'Yelto Router ограничил частоту — подождите минуту', 'unreachable'],
  [' billing_error ', '', 'Проблема с оплатой аккаунта', undefined],
  ['authentication_failed', 'Please run /login · API Error: 403 Request not allowed', NOT_SERVED, undefined],
  ['overloaded', '', undefined, 'unreachable'],
  ['max_output_tokens', '', undefined, 'mid-stream'],
  ['', 'что угодно', undefined, undefined],
  ['unknown', 'Баланс Yelto Router закончился', 'Кончился баланс Yelto Router', undefined],
  ['unknown', 'API Error: Connection refused', undefined, undefined],
  ['unknown', 'API Error: 500', 'Ход оборвался ошибкой API', undefined],
])('a turn that failed with %j, %j needs the human for %j and is tried again as %s', (error, text, reason, kind) => {
  expect(stopFailureNeedsHuman(error, text)).toBe(reason)
  expect(stopFailureRetryKind(error, text)).toBe(kind)
})

it('counts no failed turn as work, unless its pane will go on', () => {
  for (const paneId of ['login', 'limit']) statuses.handleHarnessStatus(paneId, 'waiting', 'Test', 'Не вышло')
  statuses.handleHarnessStatus('asks', 'waiting', 'Test')
  statuses.handleHarnessStatus('rests', 'idle', 'Test')
  expect(statuses.atWork((paneId) => paneId === 'limit')).toEqual(['limit', 'asks'])
})

it('knows which posts mean a turn goes on', () => {
  const active = ['UserPromptSubmit', 'PreToolUse', 'PermissionRequest', 'StopFailure', 'Notification']
  for (const event of active) expect(hookMeansActivity(post(event)), event).toBe(true)
  for (const event of ['Stop', 'SessionStart']) expect(hookMeansActivity(post(event)), event).toBe(false)
  expect(hookMeansActivity(post('Stop', 0, { hasBackgroundWork: true }))).toBe(true)
})

it('loses no status of 30 agents whose reports overtake each other', () => {
  const events = ['UserPromptSubmit', 'PreToolUse', 'PostToolUse', 'PreToolUse', 'PostToolUse', 'Stop']
  // each report arrives up to 150 ms late; a fixed sequence stands for chance
  let seed = 7
  const delay = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % 150
  }
  const reports = Array.from({ length: 30 }, (_, pane) =>
    events.map((event, step) => {
      const firedAt = 1000 + step * 40 + (pane % 7)
      return { arrives: firedAt + delay(), post: readClaudeHook({ paneId: `p${pane}`, event, firedAt }) }
    }),
  ).flat()

  const seen = new Map<string, string[]>()
  for (const { post: report } of reports.sort((a, b) => a.arrives - b.arrives)) {
    const record = statuses.handleAgentHook(report)
    if (record) seen.set(record.paneId, [...(seen.get(record.paneId) ?? []), record.status])
  }
  expect(statuses.getAgentStatuses().map(({ status }) => status)).toEqual(Array(30).fill('idle'))
  // whatever came late, no pane went back to work after its end
  for (const states of seen.values()) expect(states.join()).toMatch(/^(?:working,)?idle$/)
})
