import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { awaitsReset, limitAutoResumed, limitLine, limitNoticeOf } from './limit-notice.ts'
import { CLAUDE, CODEX } from './recorded.ts'

// 12:00 in Moscow
const NOW = Date.parse('2026-03-05T09:00:00Z')
const HOUR = 3_600_000

beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'))
afterEach(() => void vi.unstubAllEnvs())

it.each([
  ["⎿  You've hit your session limit", '', { kind: 'session' }],
  ["You've hit your session limit", '', undefined],
  ["● You've hit your session limit", '· resets 3pm', { kind: 'session', resetsAt: Date.parse('2026-03-05T14:00Z') }],
  ['⎿ You’ve reached your weekly limit: wait', '', { kind: 'weekly' }],
  ["⎿  You've hit your 5-hour limit · resets 3:08am (UTC)", '', { kind: 'session' }],
  ['∷ Usage limit reached · set to continue automatically at 3:08am', '', { kind: 'unknown' }],
  ['⎿ Youve hit your Opus limit.', '', { kind: 'model', model: 'Opus' }],
  ["⎿ You've hit your fast limit", '', undefined],
  ["⎿ You've hit your team's monthly budget", '', { kind: 'org' }],
  ["⎿ You've hit your limits", '', undefined],
  ["You're out of extra usage", '/model to switch', { kind: 'credits' }],
  ['Usage limit reached · continuing automatically at 5pm', '', { kind: 'unknown' }],
  ["⎿ You've hit your org's monthly usage limit", '', { kind: 'org' }],
  ["⎿ Claude Code can't use your Claude subscription, usually", 'because your plan has ended', { kind: 'unknown' }],
  ['Your organization has disabled Claude subscription', 'access for Claude Code. Ask it', { kind: 'org' }],
  ['│ ⎿ 5 limits found', '', undefined],
])('Claude Code: %j, then %j', (line, next, limit) => {
  const found = limitLine('claude', line, next, NOW)
  if (limit) expect(found).toMatchObject({ source: 'screen', ...limit })
  else expect(found).toBeUndefined()
})

it.each([
  ["■ You've hit your usage limit. Upgrade to Pro", '', { kind: 'unknown' }],
  ["■ You've hit your usage limit for GPT-5.5. Try again at 5:00 PM", '', { kind: 'model', model: 'GPT-5.5' }],
  ["You've hit your usage limit in the essay", 'upgrade to', undefined],
  ['error: usage limit has been exceeded', '', { kind: 'unknown' }],
  ['■ Your workspace is out of credits. Add credits to continue.', '', { kind: 'credits' }],
  ['■ You hit your spend cap set by the owner of your workspace.', '', { kind: 'org' }],
])('Codex: %j', (line, next, limit) => {
  const found = limitLine('codex', line, next, NOW)
  if (limit) expect(found).toMatchObject(limit)
  else expect(found).toBeUndefined()
})

it('reads the notice of the latest answer', () => {
  const notice = limitNoticeOf('claude', CLAUDE.limit.join('\n'), NOW)
  expect(notice).toEqual({
    kind: 'session',
    source: 'screen',
    text: "You've hit your session limit · resets 5:00pm (Europe/Moscow)",
    resetsAt: NOW + 5 * HOUR,
  })
  expect(limitNoticeOf('codex', CODEX.limit.join('\r\n'), NOW + 2 * HOUR)?.resetsAt).toBe(
    Date.parse('2026-03-05T16:00Z'),
  )
  const answered = [...CLAUDE.limit.slice(0, 5), '❯ продолжай', '● Готово', '', '❯']
  expect(limitNoticeOf('claude', answered.join('\n'), NOW)).toBeUndefined()
  expect(limitNoticeOf('claude', [...CLAUDE.limit, 'esc to interrupt'].join('\n'), NOW)).toBeUndefined()
})

it('drops a notice that has passed', () => {
  const notice = (line: string) => limitNoticeOf('claude', `⎿ ${line}`, NOW)
  expect(notice("You've hit your session limit · resets 7pm (Europe/Moscow)")).toBeUndefined()
  expect(notice("You've hit your weekly limit · resets Mar 8, 7pm (Europe/Moscow)")).toMatchObject({ kind: 'weekly' })
  // a conversation opened again shows its old answers
  expect(notice("You've hit your weekly limit · resets Mar 4, 7pm (Europe/Moscow)")).toBeUndefined()
  expect(notice("You've hit your weekly limit · resets Mar 3, 7pm (Europe/Moscow)")).toBeUndefined()

  const resumed = "⎿ You've hit your session limit\n● Usage limit reset · continuing automatically"
  expect(limitNoticeOf('claude', resumed, NOW)).toBeUndefined()
  expect(limitAutoResumed(resumed)).toBe(true)
  const narrow =
    "⎿ You've hit your weekly limit · resets\n  4:43am (UTC)\n● Usage limit reset · Continuing\n  automatically"
  expect([limitNoticeOf('claude', narrow, NOW), limitAutoResumed(narrow)]).toEqual([undefined, true])
})

it.each([
  [['    Continuing automatically at 5:48pm · esc to cancel'], true],
  [['  Continuing automatically at', '  5:48pm · esc to', '  cancel'], true],
  [['    Continuing shortly · esc to cancel'], true],
  [['  automatic continue cancelled', '❯', '  ? for shortcuts'], false],
])('sees whether Claude Code will go on by itself: %j', (rows, awaits) => {
  const notice = ['∷ Usage limit reached · set to continue automatically at 5:48pm', '❯ ', '  ⚠ Usage limit reached']
  expect(awaitsReset([...notice, ...rows, '  ⏵⏵ auto mode on (shift+tab to cycle)', ''])).toBe(awaits)
})
