import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createClaudeUsage } from '../claude/vendor.ts'
import { createAvailability } from './check.ts'

const folder = mkdtempSync(join(tmpdir(), 'availability-'))
const claudeCmd = join(folder, 'claude')
const REPORT = { loggedIn: true, authMethod: 'claude.ai', apiProvider: 'firstParty', subscriptionType: 'max' }
const MINUTE = 60_000
const MAIN = { provider: 'claude' } as const

beforeEach(() => {
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})
afterAll(() => removeFolder(folder))

interface User {
  report?: object
  oauth?: object
  plan?: { env?: Record<string, string>; apiKeyHelper?: string; block?: string }
}

/** A user whose Claude Code gives this report, and the vendor's next answer. */
function user({ report = REPORT, oauth = {}, plan = {} }: User = {}) {
  writeFileSync(claudeCmd, `#!/bin/sh\necho '${JSON.stringify(report)}'\n`)
  chmodSync(claudeCmd, 0o755)
  writeFileSync(join(folder, '.credentials.json'), JSON.stringify({ claudeAiOauth: { accessToken: 't', ...oauth } }))
  const answer = vi.fn(async (): Promise<Response | null> => Response.json({ five_hour: { utilization: 20 } }))
  const usage = createClaudeUsage({ fetchForProvider: answer })
  const check = createAvailability({
    commands: () => ({ claudeCmd, codexCmd: '' }),
    storedSecretEnv: () => ({}),
    network: {
      planSpawn: async () => ({ env: {}, settingsEnv: {}, ...plan }),
    },
    usage,
  })
  return { answer, usage, check }
}

test('equal checks run once, and a fresh answer serves the next ones and the gauges', async () => {
  const { answer, usage, check } = user()
  const found = await Promise.all([check(MAIN), check(MAIN)])
  expect(found[0]).toMatchObject({ status: 'available', plan: 'max', limits: [{ percent: 20 }] })
  expect(found[0]).toBe(found[1])
  expect(await check(MAIN)).toMatchObject({ status: 'available' })
  expect(answer).toHaveBeenCalledTimes(1)
  expect(usage.last()?.answer).toEqual({ five_hour: { utilization: 20 } })
})

const OUTDATED = { expiresAt: 1, refreshToken: 'r' }

/** An account that was added by a token, which is all that its program knows of it. */
const BY_TOKEN: User = {
  report: { ...REPORT, authMethod: 'oauth_token', subscriptionType: undefined },
  plan: { env: { CLAUDE_CODE_OAUTH_TOKEN: 'own' }, apiKeyHelper: '' },
}

interface Case {
  name: string
  accountId?: string
  user?: User
  response?: Response | null
  status: string
  message: RegExp
  asks?: number
}

test.each<Case>([
  {
    name: 'the router account',
    accountId: 'claude:router',
    status: 'available-paid',
    message: /баланс Router/,
    asks: 0,
  },
  {
    name: 'a forbidden route',
    user: { plan: { block: 'Защита сети' } },
    status: 'unknown',
    message: /^Защита сети$/,
    asks: 0,
  },
  {
    name: 'a key instead of a subscription',
    user: { report: { ...REPORT, authMethod: 'api_key' } },
    status: 'subscription-required',
    message: /другой способ/,
    asks: 0,
  },
  {
    name: 'a token that Claude Code will renew',
    user: { oauth: OUTDATED },
    status: 'available-unverified',
    message: /токен обновится/,
    asks: 0,
  },
  {
    name: 'a sign-in that has ended',
    response: new Response('', { status: 401 }),
    status: 'login-required',
    message: /истекла/,
  },
  {
    name: 'a plan without access',
    response: new Response('', { status: 403 }),
    status: 'subscription-required',
    message: /не подтвердил/,
  },
  {
    name: 'a country that is not served',
    response: new Response('{"error":{"message":"Request not allowed"}}', { status: 403 }),
    status: 'unknown',
    message: /VPN/,
  },
  {
    name: 'a country that is not served, by a token',
    user: BY_TOKEN,
    response: new Response('{"error":{"message":"Request not allowed"}}', { status: 403 }),
    status: 'unknown',
    message: /VPN/,
  },
  {
    name: 'a token that was revoked',
    user: BY_TOKEN,
    response: new Response('', { status: 401 }),
    status: 'login-required',
    message: /истекла/,
  },
  {
    name: 'a token that may not ask for usage',
    user: BY_TOKEN,
    response: new Response('', { status: 403 }),
    status: 'available-unverified',
    message: /проверить нельзя/,
  },
  { name: 'no way to the vendor', response: null, status: 'unknown', message: /защищённое подключение/ },
  {
    name: 'a program that prints no report',
    user: { report: 'нет' as never },
    status: 'unknown',
    message: /Не удалось проверить CLI/,
    asks: 0,
  },
])('a check finds $name', async ({ accountId, user: who, response, status, message, asks = 1 }) => {
  const { answer, check } = user(who)
  if (response !== undefined) answer.mockResolvedValueOnce(response)
  expect(await check({ provider: 'claude', accountId })).toMatchObject({
    status,
    message: expect.stringMatching(message),
  })
  expect(answer).toHaveBeenCalledTimes(asks)
})

test('a throttled check goes by what the gauges learnt, and asks no more before the time', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { answer, usage, check } = user()
  answer.mockResolvedValue(new Response('', { status: 429 }))
  const refused = await check(MAIN)
  expect(refused).toMatchObject({
    status: 'unknown',
    message: expect.stringMatching(/Повторите позже/),
    retryAt: Date.now() + MINUTE,
  })
  usage.note({ five_hour: { utilization: 20 } })
  vi.advanceTimersByTime(3 * MINUTE)
  expect(await check(MAIN)).toMatchObject({
    status: 'available',
    message: expect.stringMatching(/данным шкал 3 мин назад\.$/),
  })
  await check(MAIN)
  expect(answer).toHaveBeenCalledTimes(2)
})

test('an account with a token of its own is asked about by that token', async () => {
  const { answer, usage, check } = user(BY_TOKEN)
  // As where the user's settings name a command that prints a key.
  const [byToken, byKey] = [BY_TOKEN.report, { ...REPORT, authMethod: 'api_key_helper' }].map((each) =>
    JSON.stringify(each),
  )
  const script = `case "$*" in --setting-sources=local*) echo '${byToken}';; *) echo '${byKey}';; esac`
  writeFileSync(claudeCmd, `#!/bin/sh\n${script}\n`)
  expect(await check({ provider: 'claude', accountId: 'claude:two' }, folder)).toMatchObject({
    status: 'available',
    plan: 'аккаунт',
  })
  expect(answer).toHaveBeenCalledWith(
    'claude',
    expect.any(String),
    expect.objectContaining({ headers: expect.objectContaining({ Authorization: 'Bearer own' }) }),
    'claude:two',
  )
  expect(usage.last()).toBeUndefined()
  answer.mockResolvedValueOnce(null)
  expect(await check({ provider: 'claude', accountId: 'claude:two' }, folder)).toMatchObject({
    status: 'available-unverified',
  })
})
