import { appendFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { CodexTurnLog, isCodexHelper, recentCodexRollout } from './turns.ts'

vi.stubEnv('TZ', 'UTC')
const home = mkdtempSync(join(tmpdir(), 'codex-turns-'))
afterAll(() => {
  removeFolder(home)
  vi.unstubAllEnvs()
})

const ID = '01a2b4d3-e759-7db2-b628-1fa75dfd6e49' // 2026-12-27T00:08Z
const NOW = Date.parse('2026-12-27T00:10:00Z')

function written(day: string, text = '') {
  const path = join(home, 'sessions', day, `rollout-${day.replaceAll('/', '-')}-${ID}.jsonl`)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}

test('a session is found by the day in its id, also by the beginning of that, and its newest file first', async () => {
  const find = (now = NOW, id = ID.toUpperCase()) => recentCodexRollout(home, id, now)
  expect(await find()).toBeUndefined()
  const first = written('2026/12/26')
  expect(await find()).toBe(first)
  expect(await find(NOW, ID.slice(0, 28))).toBe(first)
  const later = written('2026/12/30')
  for (const day of ['2026-12-30', '2027-01-08']) expect(await find(Date.parse(`${day}T05:00Z`))).toBe(later)
  expect(await find(NOW, ID.replace('-7db2', '-4db2'))).toBeUndefined()
})

test.each([
  [{ source: 'cli', thread_source: 'user' }, false],
  [{ source: 'cli', thread_source: 'tui_side_chat' }, true],
  [{ source: { subagent: 'review' } }, true],
])('a session of %j is that of a helper or a side chat: %s', async (payload, expected) => {
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  written('2026/12/27', JSON.stringify({ type: 'session_meta', payload }))
  expect(await isCodexHelper(home, ID.slice(0, 28))).toBe(expected)
})

const event = (type: string, fields: object = {}) =>
  `${JSON.stringify({ timestamp: '2026-12-27T00:08:37.950Z', ordinal: 1, type: 'event_msg', payload: { type, turn_id: 't1', ...fields } })}\n`

test('tells of each turn once, past long lines and one that is still being written', async () => {
  const long = `${JSON.stringify({ type: 'response_item', payload: { output: 'x'.repeat(3_000_000) } })}\n`
  const path = written('2026/12/27', event('task_started') + long)
  const log = new CodexTurnLog(path)
  expect(await log.read()).toEqual([])

  const at = Date.parse('2026-12-27T00:08:37.950Z')
  const answer = event('task_complete', { last_agent_message: 'Готово: "task_started"' })
  const half = Buffer.from(answer).length - 20
  appendFileSync(path, event('token_count') + long)
  appendFileSync(path, Buffer.from(answer).subarray(0, half))
  expect(await log.read()).toEqual([])
  appendFileSync(path, Buffer.from(answer).subarray(half))
  expect(await log.read()).toEqual([{ kind: 'ended', turnId: 't1', at, answer: 'Готово: "task_started"' }])

  const plan = event('item_completed', { thread_id: 's'.repeat(36), item: { type: 'Plan', text: 'Починить вход' } })
  appendFileSync(path, event('task_started') + plan)
  expect(await log.read()).toHaveLength(1)
  appendFileSync(path, event('token_count') + event('task_complete') + event('task_started') + event('task_complete'))
  const ended = { kind: 'ended', turnId: 't1', at, answer: '' }
  expect(await log.read()).toEqual([{ ...ended, isPlan: true }, { kind: 'started', turnId: 't1', at }, ended])

  const refused = {
    message: '{"error":{"message":"Try again"}}',
    codex_error_info: { response_stream_disconnected: { http_status_code: 502 } },
  }
  appendFileSync(path, event('turn_aborted') + event('task_complete', { last_agent_message: null, error: refused }))
  expect(await log.read()).toEqual([
    { kind: 'aborted', turnId: 't1', at },
    {
      kind: 'ended',
      turnId: 't1',
      at,
      answer: '',
      error: { message: 'Try again', type: 'response_stream_disconnected' },
    },
  ])
  expect(await log.read()).toEqual([])
})
