import { appendFileSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { type ParseJob, parseFile } from './parse-file.ts'
import { recordOf } from './records.ts'
import { createTokenStatistics } from './service.ts'

const HOUR = 3_600_000
const NOW = new Date(2026, 5, 30, 12).getTime()
const SHOP = 'claude/-home-anna-shop/s1.jsonl'

let folder: string
let jobs: ParseJob[]
let statistics: ReturnType<typeof createTokenStatistics>

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: NOW })
  folder = mkdtempSync(join(tmpdir(), 'tokens-'))
  vi.stubEnv('YELTO_CLAUDE_PROJECTS_DIR', join(folder, 'claude'))
  vi.stubEnv('YELTO_CODEX_SESSIONS_DIR', join(folder, 'codex'))
  jobs = []
  const parse = async (job: ParseJob) => {
    jobs.push(job)
    return parseFile(job)
  }
  statistics = createTokenStatistics({ dist: '', codexAccountHomes: () => [join(folder, 'work')] }, () => ({
    parse,
    close() {},
  }))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

function write(file: string, text: string, modified = NOW) {
  const path = join(folder, file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  utimesSync(path, new Date(modified), new Date(modified))
}

const answer = (input_tokens: number, more: object = {}, model?: string) =>
  `${JSON.stringify({ timestamp: new Date(NOW).toISOString(), ...more, message: { model, usage: { input_tokens } } })}\n`
const summary = () => statistics.getUsageSummary(true)
const total = async () => (await summary()).totals.total

test('adds up by day, window, session and program', async () => {
  const firstDay = new Date(2026, 5, 1).getTime()
  const times = [firstDay - 1, firstDay, NOW - 7 * 24 * HOUR, NOW - 5 * HOUR - 1, NOW - 5 * HOUR]
  write(
    SHOP,
    times
      .map((timestamp, at) => answer(10 ** (5 - at), { timestamp, sessionId: 'вход' }, at < 4 ? 'm' : 'm4'))
      .join(''),
  )
  write('claude/-x/s2.JSONL', answer(7, { timestamp: 'never' }), NOW - 24 * HOUR)
  const info = { last_token_usage: { input_tokens: 30, cached_input_tokens: 20, output_tokens: 5 } }
  write('codex/2026/06/30/r.jsonl', JSON.stringify({ timestamp: NOW / 1000, payload: { info } }))

  const { totals, bySource, byDay, bySession, today, rolling, filesScanned } = await summary()
  expect([totals.total, bySource.codex.total, filesScanned]).toEqual([11_152, 35, 3])
  expect(byDay.filter((day) => day.totals.total > 0).map((day) => `${day.date} ${day.totals.total}`)).toEqual([
    '2026-06-01 10000',
    '2026-06-23 1000',
    '2026-06-29 7',
    '2026-06-30 145',
  ])
  expect(bySession).toMatchObject([
    { id: 'вход', project: 'shop', requests: 4, model: 'm4', firstAt: firstDay, lastAt: NOW - 5 * HOUR },
    { id: 'r', source: 'codex' },
    { id: 's2', project: '-x' },
  ])
  expect(today.sessions).toBe(2)
  expect(rolling).toMatchObject({ fiveHour: { requests: 2, totals: { total: 45 } }, sevenDay: { requests: 5 } })
})

test('without files there are 30 empty days', async () => {
  const { byDay, bySession, today } = await summary()
  expect([byDay.length, bySession, today.tokensPerMin]).toEqual([30, [], 0])
})

test('what a session has spent still counts after it was archived', async () => {
  const line = JSON.stringify({ timestamp: NOW, payload: { info: { last_token_usage: { input_tokens: 30 } } } })
  write('work/sessions/2026/06/30/a.jsonl', line)
  write('work/archived_sessions/b.jsonl', line)
  expect(await total()).toBe(60)
})

test.each([
  ['claude-opus-4-1-20250805', 15 * 2.35 + 75],
  ['claude-OPUS-4-6', 5 * 2.35 + 25],
  ['claude-3-haiku', 0.25 * 2.35 + 1.25],
  [undefined, 3 * 2.35 + 15],
])('a million tokens of each kind of %s', async (model, dollars) => {
  const usage = {
    input_tokens: 1e6,
    output_tokens: '1e6',
    cache_creation_input_tokens: 1e6,
    cache_read_input_tokens: 1e6,
  }
  write(SHOP, JSON.stringify({ timestamp: NOW - HOUR, message: { model, usage } }))
  const { totals, today } = await summary()
  expect(totals.costUsd).toBeCloseTo(dollars)
  expect(today.tokensPerMin).toBe(66_667)
})

test('a request counts once and whole, however it is spread over lines, readings and files', async () => {
  const request = (tokens: number, sessionId = 's1') => answer(tokens, { requestId: 'r', sessionId })
  write(SHOP, request(1) + request(10))
  expect(await total()).toBe(10)
  appendFileSync(join(folder, SHOP), request(5) + request(7))
  expect(await total()).toBe(7)
  write('claude/-home-anna-shop/s2.jsonl', request(100) + request(1000, 'other'))
  expect(await summary()).toMatchObject({ totals: { total: 1100 }, rolling: { fiveHour: { requests: 2 } } })
})

test('a branch of a session has only what was spent in it', async () => {
  const request = (tokens: number, more: object) => answer(tokens, { requestId: `r${tokens}`, ...more })
  write(SHOP, request(1, { sessionId: 's1' }))
  const copied = request(1, { sessionId: 'b', requestSessionId: 's1' })
  write('claude/-home-anna-shop/b.jsonl', copied + request(20, { sessionId: 'b' }))
  const { totals, bySession } = await summary()
  expect([totals.total, ...bySession.map((session) => `${session.id} ${session.totals.total}`)]).toEqual([
    21,
    'b 20',
    's1 1',
  ])
})

test('a session includes what its sub-agents spent, and keeps its own model', async () => {
  write('claude/-home-anna-shop/s1/subagents/agent-a.jsonl', answer(1000, { sessionId: 's1', requestId: 'b' }, 'haiku'))
  const ofWorkflow = 'claude/-home-anna-shop/s1/subagents/workflows/wf_1/agent-b.jsonl'
  write(ofWorkflow, answer(20, { sessionId: 's1', requestId: 'c' }, 'haiku'))
  write(SHOP, answer(1, { sessionId: 's1', requestId: 'a' }, 'opus'))
  expect((await summary()).bySession).toMatchObject([{ id: 's1', model: 'opus', requests: 3, totals: { total: 1021 } }])
})

test.each([
  ['/home/anna/Мой магазин', '/src', 'Мой магазин'],
  ['/home/anna/shop-worktrees/p-0123456789ab', '', 'shop'],
  ['/home/anna/shop-worktrees/t-0123456789ab-worktrees/t-ba9876543210', '', 'shop'],
  ['/home/anna/shop-worktrees/p-0123456789ab/my-api', '', 'my-api'],
])('the project of a session that began in %s', async (began, below, name) => {
  write(`claude/${began.replace(/[^A-Za-z0-9]/g, '-')}/s.jsonl`, answer(1, { cwd: began + below }))
  expect((await summary()).bySession[0]?.project).toBe(name)
})

test('further accounts of Codex count too', async () => {
  write('codex/r.jsonl', '{"usage":{"input_tokens":1}}')
  write('work/sessions/2026/06/30/r2.jsonl', '{"usage":{"input_tokens":20}}')
  expect((await summary()).bySource.codex.total).toBe(21)
})

test('a request that Codex tells again at its limit counts once', async () => {
  const told = (sum: number) =>
    JSON.stringify({
      payload: { info: { total_token_usage: { input_tokens: sum }, last_token_usage: { input_tokens: 5 } } },
    })
  write('codex/r.jsonl', [5, 10, 10].map(told).join('\n'))
  expect(await total()).toBe(10)
})

test('reads only what was added, a half-written line again, and a rewritten file anew', async () => {
  const long = answer(1, { text: 'я'.repeat(400_000) })
  const half = answer(20)
  write(SHOP, `${long}not JSON _tokens\n${half.slice(0, -3)}`)
  expect([await total(), await total(), jobs.length]).toEqual([1, 1, 1])
  appendFileSync(join(folder, SHOP), half.slice(-3, -1))
  expect(await total()).toBe(21)
  expect(jobs[1]?.known?.parsedTo).toBeGreaterThan(800_000)
  appendFileSync(join(folder, SHOP), `\n${answer(300)}`)
  expect(await total()).toBe(321)

  write(SHOP, `${long}not JSON _tokens\n${half}${answer(400)}`, NOW - HOUR)
  expect(await total()).toBe(421)
  write(SHOP, answer(5))
  expect(await total()).toBe(5)
  rmSync(join(folder, SHOP))
  expect(await total()).toBe(0)
})

test('a summary serves for a minute, and requests at once share one', async () => {
  const [first, second] = await Promise.all([summary(), summary()])
  expect(second).toBe(first)
  expect(await statistics.getUsageSummary(false)).toBe(first)
  vi.setSystemTime(NOW + 60_000)
  expect(await statistics.getUsageSummary(false)).not.toBe(first)
})

test.each([
  [{ payload: { info: { total_token_usage: { input_tokens: 9 }, last_token_usage: { input_tokens: 2 } } } }, [2, 0]],
  [{ usage: { input_tokens: 1500, cached_input_tokens: 1200 } }, [300, 1200]],
  [{ usage: { input_tokens: 5, cached_input_tokens: 0, cache_read_input_tokens: 1200 } }, [5, 1200]],
  [{ type: 'token_usage_record', payload: { usage: { input_tokens: 5 } } }, undefined],
  [{ payload: { info: null, input_tokens: -1 } }, undefined],
])('input and cache reads of the Codex line %j', (line, counts) => {
  const record = recordOf('codex', line)
  expect(record && [record.input, record.cacheRead]).toEqual(counts)
})
