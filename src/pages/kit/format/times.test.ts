import { afterEach, expect, test, vi } from 'vitest'
import { dateGroup, fmtSince, localFormat, relTime } from './times.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test('local times go along when the user travels', () => {
  const clock = localFormat({ hour: '2-digit', minute: '2-digit' })
  const noon = Date.UTC(2026, 0, 15, 12)
  const read = ['Europe/Moscow', 'Asia/Vladivostok'].map((zone) => {
    vi.stubEnv('TZ', zone)
    return clock(noon)
  })
  expect(read).toEqual(['15:00', '22:00'])
})

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

test.each([
  [-5, 'только что'],
  [59_999, 'только что'],
  [MINUTE, '1 мин назад'],
  [DAY - 1, '23 ч назад'],
  [DAY, '1 дн назад'],
  [30 * DAY, '1 мес назад'],
])('%i ms ago', (ago, text) => {
  vi.useFakeTimers()
  expect(relTime(Date.now() - ago)).toBe(text)
})

test('days are counted from the local midnight', () => {
  const now = new Date(2026, 5, 15, 13, 30).getTime()
  const midnight = new Date(2026, 5, 15).getTime()
  const groups = [0, -1, -6 * DAY, -6 * DAY - 1, -29 * DAY, -29 * DAY - 1].map((ms) => dateGroup(midnight + ms, now))
  expect(groups).toEqual(['Сегодня', 'Вчера', 'На этой неделе', 'В этом месяце', 'В этом месяце', 'Раньше'])
})

test.each([
  [59.4, '59 с'],
  [59.6, '1 мин'],
  [3599, '59 мин'],
  [3 * 3600 + 7 * 60, '3ч 07м'],
  [-5, '0 с'],
])('%d seconds ago read as %s', (seconds, text) => expect(fmtSince(1e12 - seconds * 1000, 1e12)).toBe(text))
