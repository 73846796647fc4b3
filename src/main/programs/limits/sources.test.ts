import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { openDatabase } from '#main/programs/sessions'
import { pidAlive } from '#shared/platform'
import type { LimitItem } from '#shared/programs/limits'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { codexReport } from './availability/sign-in-reports.ts'
import { createClaudePool } from './claude/pool.ts'
import { createClaudeUsage } from './claude/vendor.ts'
import { createCodexSource } from './codex/source.ts'
import { endConversations } from './conversation.ts'
import { createLimitsWatch } from './watch.ts'

const folder = mkdtempSync(join(tmpdir(), 'limits-'))
const MINUTE = 60_000

beforeEach(() => void vi.stubEnv('CLAUDE_CONFIG_DIR', folder))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})
afterAll(() => removeFolder(folder))

const item = (provider: 'claude' | 'codex', percent = 1, more: Partial<LimitItem> = {}): LimitItem => ({
  provider,
  kind: 'k',
  group: 'g',
  label: 'l',
  percent,
  severity: 'normal',
  resetsAt: 0,
  isActive: true,
  fetchedAt: 0,
  ...more,
})

/** A program that notes its process, and the one that it starts, before it does what the script says. */
function program(script: string) {
  const path = join(folder, 'codex')
  const pids = join(folder, 'pids')
  rmSync(pids, { force: true })
  writeFileSync(path, `#!/bin/sh\nsleep 1000 </dev/null &\necho $$ $! > '${pids}'\n${script}\n`)
  chmodSync(path, 0o755)
  // What is waited for comes with the next call; processes take their own time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const noted = () => (existsSync(pids) ? readFileSync(pids, 'utf8').trim().split(' ').map(Number) : [])
  return {
    path,
    started: () => vi.waitFor(() => expect(noted()).toHaveLength(2), { interval: 10 }),
    /** Ends after this time. */
    async ended(graceMs = 0) {
      if (graceMs > 0) vi.advanceTimersByTime(graceMs)
      // The look at the system's processes has a time limit too.
      vi.useRealTimers()
      await vi.waitFor(() => expect(noted().filter(pidAlive)).toEqual([]))
    },
  }
}

const ANSWER = '{"id":6,"result":{"rateLimits":{"primary":{"usedPercent":42,"windowDurationMins":300}}}}'
const STUBBORN = "trap '' TERM; while true; do sleep 1; done"

test.each([
  { name: 'answers, but never ends', script: `echo hello; echo '${ANSWER}'; ${STUBBORN}`, ok: true, graceMs: 2000 },
  { name: 'refuses', script: `echo '{"id":6,"error":{}}'; ${STUBBORN}`, ok: false },
  { name: 'answers nonsense', script: `echo '{"id":6,"result":"нет"}'; ${STUBBORN}`, ok: false, graceMs: 2000 },
])('a Codex that $name leaves the last values and no process', async ({ script, ok, graceMs }) => {
  const { path, ended } = program(script)
  const read = createCodexSource({ command: () => path, version: '1', env: async () => process.env })
  const last = [item('codex', 7, { fetchedAt: 5 })]
  const found = await read(last)
  expect(found.ok).toBe(ok)
  expect(found.limits.map(({ percent, fetchedAt }) => [percent, fetchedAt])).toEqual([ok ? [42, 0] : [7, 5]])
  await ended(graceMs)
})

test('a Codex without an answer is ended when its time is up', async () => {
  const { path, started, ended } = program(STUBBORN)
  const read = createCodexSource({ command: () => path, version: '1', env: async () => process.env })
  const answer = read([])
  await started()
  vi.advanceTimersByTime(10_000)
  expect(await answer).toEqual({ ok: false, limits: [] })
  await ended()
})

test('a Codex that takes earlier sessions into its database is left to that: killed, it would bar every start', async () => {
  const state = join(folder, 'state_5.sqlite')
  writeFileSync(state, '')
  const database = openDatabase(state)
  onTestFinished(() => void database.close())
  database.exec('CREATE TABLE backfill_state (status TEXT, updated_at INTEGER)')
  database.prepare("INSERT INTO backfill_state VALUES ('running', ?)").run(Date.now() / 1000)
  const { path, started, ended } = program(STUBBORN)
  const env = async () => ({ ...process.env, CODEX_HOME: folder })
  const answer = createCodexSource({ command: () => path, version: '1', env })([])
  await started()
  vi.advanceTimersByTime(10_000)
  expect(await answer).toEqual({ ok: false, limits: [] })
  await endConversations()
  await started()
  const pids = readFileSync(join(folder, 'pids'), 'utf8').trim().split(' ').map(Number)
  expect(pids.map(pidAlive)).toEqual([true, true])
  database.exec("UPDATE backfill_state SET status = 'complete'")
  await ended()
})

test('where Codex must not go out, it is not started', async () => {
  const { path } = program('')
  const read = createCodexSource({ command: () => path, version: '1', env: async () => null })
  expect(await read([item('codex')])).toEqual({ ok: true, limits: [item('codex')] })
  expect(existsSync(join(folder, 'pids'))).toBe(false)
})

test.each([
  { name: 'a subscription', account: { type: 'chatgpt' }, usage: { rateLimits: {} } },
  { name: 'a key, whose limits nobody asks for', account: { type: 'apiKey' } },
  { name: 'nobody, whose limits it would refuse to tell', account: null },
])('Codex reports on $name', async ({ account, usage }) => {
  const report = JSON.stringify({ id: 1, result: { account } })
  const answers = `read line; echo '{"id":0,"result":{}}'; read line; read line; echo '${report}'`
  const { path, ended } = program(`${answers}; read line; echo '{"id":2,"result":{"rateLimits":{}}}'; ${STUBBORN}`)
  expect(await codexReport(path, process.env)).toEqual({ report: { account }, ...(usage && { usage }) })
  await ended()
})

/** The vendor's service with its next answer, and a user who is signed in. */
function vendor(expiresAt = Date.now() + 1e9) {
  writeFileSync(join(folder, '.credentials.json'), JSON.stringify({ claudeAiOauth: { accessToken: 't', expiresAt } }))
  const answer = vi.fn(async (): Promise<Response | null> => Response.json({ five_hour: { utilization: 20 } }))
  return { answer, ...createClaudeUsage({ fetchForProvider: answer }) }
}

test.each([
  {
    name: 'refuses for two hours',
    response: new Response('', { status: 429, headers: { 'retry-after': '7200' } }),
    ok: true,
    after: 60,
  },
  { name: 'refuses', response: new Response('', { status: 429 }), ok: true, after: 10 },
  { name: 'cannot be reached on the route', response: null, ok: true, after: 1 },
  { name: 'fails', response: new Response('', { status: 500 }), ok: false, after: 5 },
  { name: 'answers nonsense', response: new Response('<html>'), ok: false, after: 5 },
])('a vendor who $name is asked again after $after minutes', async ({ response, ok, after }) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { answer, source } = vendor()
  answer.mockResolvedValueOnce(response)
  const kept = item('claude', 7, { resetsAt: Date.now() + 1e8, fetchedAt: 5 })
  expect(await source([kept, item('claude', 9, { resetsAt: Date.now() - 1 })])).toEqual({ ok, limits: [kept] })
  vi.advanceTimersByTime(after * MINUTE - 1)
  await source([kept])
  expect(answer).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(1)
  expect((await source([kept])).limits).toMatchObject([{ kind: 'session', percent: 20 }])
  expect(answer).toHaveBeenCalledTimes(2)
})

test('a clock that is set back does not keep the vendor from being asked', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { answer, source, backoff } = vendor()
  answer.mockResolvedValueOnce(new Response('', { status: 429 }))
  await source([])
  expect(backoff()).toBeGreaterThan(0)
  vi.setSystemTime(Date.now() - 180 * MINUTE)
  expect(backoff()).toBe(0)
  expect((await source([])).ok).toBe(true)
})

test('whoever is not signed in asks nothing, and is seen at once after the sign-in', async () => {
  const { answer, source } = vendor(Date.now() - 1)
  expect(await source([])).toEqual({ ok: false, limits: [] })
  expect(answer).not.toHaveBeenCalled()
  writeFileSync(join(folder, '.credentials.json'), JSON.stringify({ claudeAiOauth: { accessToken: 't' } }))
  expect((await source([])).ok).toBe(true)
})

test('the pool is asked for both subscriptions, and what it cannot tell is as it was', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.stubEnv('YELTO_DATA_DIR', folder)
  const capability = 'a1'.repeat(32)
  const slot = (id: string, utilization: number) => ({
    id,
    state: 'ok',
    email: `${id}@x.test`,
    checkedAt: new Date().toISOString(),
    usage: { five_hour: { utilization } },
  })
  const asked: unknown[] = []
  let slots = [slot('laptop', 60), slot('primary', 30)]
  const server = createServer(({ url, headers }, response) => {
    asked.push(url, headers.authorization)
    response.end(JSON.stringify({ slots }))
  })
  const port = await listenOn(server)
  onTestFinished(() => closeServer(server))
  const config = { enabled: true, profileId: 'default', computer: hostname().toUpperCase(), capability, port }
  const write = (more: object) =>
    writeFileSync(join(folder, 'claude-terminal-pool.json'), `\uFEFF${JSON.stringify({ ...config, ...more })}`)

  const read = createClaudePool()
  expect(await read([])).toBeUndefined()
  write({ enabled: false })
  expect(await read([])).toBeUndefined()
  write({})
  const first = await read([])
  expect(first).toMatchObject({ ok: true, limits: [{ capacity: 200, percent: 45, partial: false }] })
  await read([])
  expect(asked).toEqual(['/_pool/status', `Bearer sk-ant-oat01-local-${capability}`])

  slots = [slot('primary', 30)]
  vi.advanceTimersByTime(6 * MINUTE)
  const later = await read(first?.limits ?? [])
  expect(later).toMatchObject({ ok: false, limits: [{ partial: true, percent: 100 }] })
  expect(later?.limits[0]?.accounts?.map(({ percent, status }) => [percent, status])).toEqual([
    [30, 'unavailable'],
    [60, 'unavailable'],
  ])
  write({ computer: 'another' })
  expect(await read([])).toMatchObject({ ok: false, limits: [{ label: '5ч' }, { label: 'Неделя' }] })
})

test('who looks at his limits right after the start gets those of Codex too', async () => {
  vi.useFakeTimers()
  const source = (provider: 'claude' | 'codex') => async () => ({ ok: true, limits: [item(provider)] })
  const watch = createLimitsWatch({
    claude: source('claude'),
    codex: source('codex'),
    paused: () => false,
    changed() {},
  })
  watch.start()
  const providers = async (all?: boolean) => (await watch.getLimits(all)).limits.map(({ provider }) => provider)
  const all = ['claude', 'codex']
  // He may also leave the page and come back before Codex has answered.
  expect(await Promise.all([providers(), providers(true), providers(true)])).toEqual([['claude'], all, all])
})

test('the watch asks sparingly, rests while nobody looks, and tells only what is new', async () => {
  vi.useFakeTimers()
  let paused = false
  const changed = vi.fn()
  const claude = vi.fn(async (previous: LimitItem[]) => ({ ok: false, limits: previous }))
  const codex = vi.fn(async (previous: LimitItem[]) => ({ ok: false, limits: previous }))
  const watch = createLimitsWatch({ claude, codex, paused: () => paused, changed })
  const calls = () => [claude, codex, changed].map(({ mock }) => mock.calls.length)
  watch.start()
  watch.start()

  const [first, second] = await Promise.all([watch.getLimits(), watch.getLimits()])
  expect(first).toBe(second)
  expect(calls()).toEqual([1, 0, 0])
  await vi.advanceTimersByTimeAsync(25_000)
  expect(calls()).toEqual([2, 1, 0])
  codex.mockResolvedValueOnce({ ok: true, limits: [item('codex')] })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(calls()).toEqual([3, 2, 1])
  await vi.advanceTimersByTimeAsync(4 * MINUTE)
  expect(calls()).toEqual([7, 2, 1])
  paused = true
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(calls()).toEqual([7, 2, 1])
  paused = false
  const { fetchedAt } = (await watch.getLimits()).limits[0]!
  expect(Date.now() - fetchedAt).toBe(64 * MINUTE)
})
