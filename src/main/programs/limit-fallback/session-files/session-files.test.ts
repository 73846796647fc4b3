import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { claudeLimitIsOver, claudeLimitOf, claudeStandsStill, readClaudeLimit } from './claude-limit.ts'
import { codexLimitIsOver, codexStandsStill, readCodexLimit } from './codex-limit.ts'

vi.stubEnv('TZ', 'UTC')
const folder = mkdtempSync(join(tmpdir(), 'session-files-'))
afterAll(() => {
  removeFolder(folder)
  vi.unstubAllEnvs()
})

const NOW = Date.parse('2026-12-27T00:10:00Z')
const RESET = Date.parse('2026-12-27T03:08:11Z')

function written(records: object[], name = 'session.jsonl'): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `${records.map((record) => JSON.stringify(record)).join('\n')}\n{"type":"us`)
  return path
}

// As Claude Code 2.1.358 writes them.
const TEXT = "You've hit your 5-hour limit · resets 3:08am (UTC)"
const quota = { status: 'rejected', resetsAt: RESET / 1000, rateLimitType: 'five_hour', isUsingOverage: false }
const failed = (fields: object = {}, text = TEXT) => ({
  type: 'assistant',
  uuid: 'u1',
  isSidechain: false,
  isApiErrorMessage: true,
  error: 'rate_limit',
  message: { role: 'assistant', content: [{ type: 'text', text }] },
  quotaLimits: quota,
  ...fields,
})
const user = (content: unknown, fields: object = {}) => ({ type: 'user', message: { content }, ...fields })
const answered = { type: 'assistant', message: { content: [{ type: 'text', text: 'Готово' }] } }
const toolResult = user([{ type: 'tool_result', content: TEXT }])
const limit = { kind: 'session', resetsAt: RESET, text: TEXT, source: 'hook', key: 'u1' }

test.each<[string, object[], object | undefined]>([
  ['at its limit', [user('привет'), failed(), { type: 'system', content: 'Usage limit reached' }], limit],
  ['with a result of a tool after it', [failed(), toolResult, user('', { isMeta: true })], limit],
  ['in which the human has written since', [failed(), user('дальше')], undefined],
  ['that failed on something else since', [failed(), failed({ quotaLimits: {}, error: 'unknown' }, 'Сбой')], undefined],
  ['whose limit is over', [failed({ quotaLimits: { ...quota, resetsAt: NOW / 1000 } })], undefined],
  ['that printed such a text', [user('привет'), toolResult, answered], undefined],
  ['of another model', [failed({ quotaLimits: { ...quota, rateLimitType: 'seven_day_opus' } })], { model: 'Opus' }],
  ['that was not paid', [failed({ quotaLimits: undefined, error: 'billing_error' }, 'Pay')], { kind: 'credits' }],
  [
    'of the day before, without the instant',
    [failed({ quotaLimits: { ...quota, resetsAt: 0 }, timestamp: '2026-12-26T00:05:00Z' })],
    undefined,
  ],
  [
    'without the instant',
    [failed({ quotaLimits: { ...quota, resetsAt: 0 } })],
    { resetsAt: Date.parse('2026-12-27T03:08Z') },
  ],
])('a transcript %s', async (_, records, expected) => {
  const found = await readClaudeLimit(written(records), NOW)
  if (expected) expect(found).toMatchObject(expected)
  else expect(found).toBeUndefined()
})

test.each([
  ['a limit without a transcript', { error: 'rate_limit', text: TEXT }, { kind: 'session', source: 'hook' }],
  ['a frequency limit of a router', { error: 'rate_limit', text: 'Yelto Router ограничил частоту' }, undefined],
  ['a server error', { error: 'server_error', text: 'API Error' }, undefined],
])('what a hook tells of %s', async (_, failure, expected) => {
  const found = await claudeLimitOf({ ...failure, transcriptPath: join(folder, 'missing') })
  if (expected) expect(found).toMatchObject(expected)
  else expect(found).toBeUndefined()
})

test('a hook that comes after the reset tells of no limit', async () => {
  const records = [user('привет'), failed({ quotaLimits: { ...quota, resetsAt: 1_700_000_000 } })]
  const hook = { error: 'rate_limit', text: TEXT, transcriptPath: written(records, 'over.jsonl') }
  expect([await claudeLimitOf(hook), await claudeLimitIsOver(hook.transcriptPath)]).toEqual([undefined, true])
  expect(await claudeLimitIsOver(join(folder, 'missing'))).toBe(false)
})

// As Codex 0.177.3 writes them.
const event = (type: string, fields: object = {}, timestamp = '2026-12-27T00:08:37.950Z') => ({
  timestamp,
  type: 'event_msg',
  payload: { type, ...fields },
})
const SPENT = 'You’ve hit your usage limit. Try again at 3:08 AM.'
const refused = (message = SPENT) =>
  event('task_complete', { turn_id: 't1', error: { message, codex_error_info: 'usage_limit_exceeded' } })
const told = (primary: object | null, secondary: object | null = null) =>
  event('token_count', { rate_limits: { limit_id: 'codex', primary, secondary } })
const window = (used_percent: number, window_minutes: number, resetsAt: number) => ({
  used_percent,
  window_minutes,
  resets_at: resetsAt / 1000,
})
const WEEK = Date.parse('2026-12-30T12:00Z')

test.each<[string, object[], object | undefined]>([
  ['without windows', [told(null), refused()], { kind: 'unknown', resetsAt: Date.parse('2026-12-27T03:08Z') }],
  ['with the window that resets then', [told(window(90, 300, RESET), window(100, 10_080, WEEK)), refused()], limitOf()],
  [
    'without a time, with two used-up windows',
    [told(window(100, 300, RESET), window(100, 10_080, WEEK)), refused('Usage limit reached')],
    { kind: 'weekly', resetsAt: WEEK },
  ],
  [
    'of a month',
    [told(window(100, 43_200, WEEK)), refused('Usage limit reached')],
    { kind: 'unknown', resetsAt: WEEK },
  ],
  [
    'of one model',
    [told(window(100, 300, RESET)), refused('You’ve hit your usage limit for GPT-6. Try again at 3:08 AM.')],
    { kind: 'model', model: 'GPT-6' },
  ],
  ['that goes on', [refused(), event('task_started')], undefined],
  ['that failed on something else', [event('task_complete', { error: { codex_error_info: 'other' } })], undefined],
  ['whose limit is over', [refused('You’ve hit your usage limit. Try again at 12:09 AM.')], undefined],
])('a session of Codex %s', async (_, records, expected) => {
  const found = await readCodexLimit(written(records), NOW)
  if (expected) expect(found).toMatchObject(expected)
  else expect(found).toBeUndefined()
})
function limitOf() {
  return { kind: 'session', resetsAt: RESET, text: SPENT, source: 'rollout', key: 't1' }
}

test('a session of Codex that is refused once more just after its reset waits another moment, and not another day', async () => {
  const at = Date.parse('2026-12-27T00:08:37.950Z')
  for (const time of ['12:06 AM', '11:59 PM']) {
    const reset = window(100, 300, at - 120_000)
    const records = [told(reset), refused(`You’ve hit your usage limit. Try again at ${time}.`)]
    const found = await readCodexLimit(written(records), at + 1000)
    expect(found).toMatchObject({ kind: 'session', resetsAt: at + 60_000 })
  }
})

test.each([
  ['Claude Code at its limit', claudeStandsStill, [failed(), toolResult], true],
  ['Claude Code that went on by itself', claudeStandsStill, [failed(), user('', { isMeta: true }), answered], false],
  ['Claude Code whose menu was closed', claudeStandsStill, [failed(), user('<command-name>/x</command-name>')], true],
  ['Claude Code that was told to go on', claudeStandsStill, [failed(), user('Продолжай')], false],
  ['Codex at its limit', codexStandsStill, [refused()], true],
  ['Codex that went on', codexStandsStill, [refused(), event('task_started'), event('task_complete')], false],
])('%s stands still or not', async (_, standsStill, records, expected) => {
  expect(await standsStill(written(records))).toBe(expected)
})

test.each([claudeStandsStill, codexStandsStill])(
  'a session that cannot be read now has not gone on: %o',
  async (standsStill) => {
    await expect(standsStill(folder)).rejects.toThrow('EISDIR')
  },
)

test.each([
  ['before the reset', [refused()], NOW, false],
  ['after the reset', [refused()], WEEK, true],
  ['once it went on', [refused(), event('task_started')], WEEK, false],
])('the limit of a session of Codex is over or not %s', async (_, records, now, expected) => {
  expect(await codexLimitIsOver(written(records), now)).toBe(expected)
})
