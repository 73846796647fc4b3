import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { failureText, programFailure } from './failures.ts'
import { parseLimitReset, wallTime } from './limit-reset.ts'

// 12:00 in Moscow
const NOW = Date.parse('2026-03-05T09:00:00Z')

beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'))
afterEach(() => void vi.unstubAllEnvs())

it.each([
  ['resets 12am (Europe/Moscow)', '2026-03-05T21:00Z'],
  ['resets 12pm (Europe/Moscow)', '2026-03-05T09:00Z'], // less than a minute ago is now
  ['resets 11:59am (Europe/Moscow)', '2026-03-06T08:59Z'],
  ['resets Mar 30, 9am (Europe/Berlin)', '2026-03-30T07:00Z'], // the clocks are changed before
  ['resets Feb 1 at noon, or resets Feb 1, 1pm (Europe/Moscow)', '2027-02-01T10:00Z'],
  ['resets 11am (Europe/Atlantis)', '2026-03-05T10:00Z'],
  ['try again at Mar 7th, 2026 5:00 PM.', '2026-03-07T16:00Z'],
  ['try again at 14:30', '2026-03-05T13:30Z'],
  ['try again at 25:00', undefined],
  ['resets soon', undefined],
])('%j is %s', (text, iso) => {
  expect(parseLimitReset(text, NOW)).toBe(iso && Date.parse(iso))
})

it('moves a date without a year on, not one with a year', () => {
  expect(wallTime(NOW, 0, 0, { month: 0, day: 1, year: 2026 })).toBeLessThan(NOW)
  expect(wallTime(NOW, 0, 0, { month: 0, day: 1 })).toBeGreaterThan(NOW)
})

it('takes a reset of a moment ago for that also when a new year has begun since', () => {
  const now = Date.parse('2026-01-01T00:00:20Z')
  expect(parseLimitReset('resets Dec 31, 11:59pm (UTC)', now)).toBe(Date.parse('2025-12-31T23:59Z'))
})

it('takes a limit of just before midnight for that shortly after it', () => {
  const now = Date.parse('2026-03-05T00:02:00Z')
  const told = programFailure("You've hit your 5-hour limit · resets 11:58pm (UTC)", now)
  expect(told?.resetsAt).toBe(Date.parse('2026-03-04T23:58Z'))
})

it.each([
  ['Not logged in · Please run /login', { kind: 'login' }],
  ['Please run /login · API Error: 401 {"type":"error","error":{"type":"authentication_error"}}', { kind: 'login' }],
  [
    'Please run /login · API Error: 403 {"type":"error","error":{"type":"forbidden","message":"Request not allowed"}}',
    { kind: 'region' },
  ],
  [
    'Access blocked by Cloudflare. This usually happens when connecting from a restricted region (status 403 Forbidden)',
    { kind: 'region' },
  ],
  ['unexpected status 401 Unauthorized: Missing bearer authentication in header', { kind: 'login' }],
  [
    'Your access token could not be refreshed because your refresh token was revoked. Please log out and sign in again.',
    { kind: 'login' },
  ],
  [
    'Your access token could not be refreshed because you have since logged out or signed in to another account. Please sign in again.',
    { kind: 'login' },
  ],
  ["You've hit your 5-hour limit · resets 7:45pm (UTC)", { kind: 'limit', resetsAt: Date.parse('2026-03-05T19:45Z') }],
  // Refused once more at the reset: by the user's clock it was minutes ago, and no other day is meant.
  ["You've hit your 5-hour limit · resets 8:57am (UTC)", { kind: 'limit', resetsAt: Date.parse('2026-03-05T08:57Z') }],
  [
    "You've hit your usage limit. Upgrade to Pro or try again at 9:57 AM.",
    { kind: 'limit', resetsAt: Date.parse('2026-03-05T08:57Z') },
  ],
  ["You've hit your weekly limit · resets 8:45am (UTC)", { kind: 'limit', resetsAt: Date.parse('2026-03-06T08:45Z') }],
  ['Credit balance is too low', { kind: 'balance' }],
  ['Your workspace is out of credits. Add credits to continue.', { kind: 'balance' }],
  ['You hit your spend cap set in your workspace. Increase your spend cap to continue.', { kind: 'balance' }],
  ["You've hit your limit · out of usage credits", { kind: 'limit' }],
  ['exceeded retry limit, last status: 429 Too Many Requests', { kind: 'rate' }],
  ["API Error: Request rejected (429) · This request would exceed your account's rate limit.", { kind: 'rate' }],
  ['API Error (429 Too many tokens, please wait before trying again.)', { kind: 'rate' }],
  ['API Error: Server is temporarily limiting requests (not your usage limit)', { kind: 'rate' }],
  ['Rate limit reached for gpt-5 on tokens per min (TPM): Limit 30000, Used 29000', { kind: 'rate' }],
  ['status 429: You exceeded your current quota, please check your plan and billing details', { kind: 'balance' }],
  ['API Error: 529 {}', { kind: 'overload' }],
  ['We’re currently experiencing high demand, which may cause temporary errors.', { kind: 'overload' }],
  ['stream disconnected before completion: error sending request', { kind: 'network' }],
  [
    'API Error: API returned an empty or malformed response (HTTP 200) — check for a proxy or gateway intercepting the request. Response: content-type html, body is an HTML page, 164 bytes',
    { kind: 'intercepted' },
  ],
  ['API Error: 403 Just a moment...', { kind: 'intercepted' }],
  ['API Error: 511 Hotel Wi-Fi - Login. This is a server-side issue, usually temporary', { kind: 'intercepted' }],
  ['stream disconnected before completion: Incomplete response returned, reason: content_filter', { kind: 'filter' }],
  ['API Error: 400 Output blocked by content filtering policy', { kind: 'filter' }],
  ["The response was blocked by the provider's content filter", { kind: 'filter' }],
  ['Your computer went to sleep mid-response. The response above may be incomplete.', { kind: 'network' }],
  ['API Error: The response stalled before a response was produced. Try again.', { kind: 'network' }],
  ['API Error: Unable to connect to API: Self-signed certificate detected', undefined],
  ['Prompt is too long', { kind: 'context' }],
  [
    'Request too large (max 32MB). Accumulated images and attachments in the conversation pushed the request over the limit.',
    { kind: 'context' },
  ],
  ['Context limit reached · /compact or /clear to continue', { kind: 'context' }],
  ['No conversation found with session ID: 0b6e', { kind: 'session' }],
  [
    'The encrypted content gAAA could not be verified. Reason: Encrypted content organization_id did not match the target organization.',
    { kind: 'account' },
  ],
  ['Файл 401 не прочитан', undefined],
  ['Codex завершился с кодом 3', undefined],
])('%j tells of %j', (said, failure) => {
  expect(programFailure(said, NOW)).toEqual(failure)
})

it('says what has happened in the words of the user', () => {
  expect(failureText('claude', { kind: 'login' })).toBe('Claude Code не подключён: нужно войти в аккаунт.')
  const resetsAt = new Date(2026, 2, 7, 18, 5).getTime()
  const text = 'Codex остановился: лимит подписки исчерпан до 07.03 18:05.'
  expect(failureText('codex', { kind: 'limit', resetsAt })).toBe(text)
  // On the day itself too: it is kept, and may be read on another one.
  vi.useFakeTimers({ toFake: ['Date'], now: resetsAt - 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(failureText('codex', { kind: 'limit', resetsAt })).toBe(text)
})
