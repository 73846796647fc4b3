import { Cron } from 'croner'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextRun, normalizeSchedule, parseCron, type RoutineSchedule, validateSchedule } from './index.ts'

// Berlin: on 29 March 2026 the clock goes from 02:00 to 03:00, on 25 October from 03:00 back to 02:00.
beforeEach(() => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-15T12:00:00') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

const at = (time: string) => new Date(time).getTime()
const cron = (text: string): RoutineSchedule => ({ kind: 'cron', cron: text })
const daily = (time: string): RoutineSchedule => ({ kind: 'daily', time })

test.each([
  ['*/15 * * * *', '2026-01-15T10:07:30', '2026-01-15T10:15:00'],
  ['*/15 * * * *', '2026-01-15T10:15:00', '2026-01-15T10:30:00'],
  ['0 9 * * 1-5', '2026-01-16T09:00:00', '2026-01-19T09:00:00'],
  // Both day fields given: either is enough. A step of one counts as given, a bare star does not.
  ['0 9 1 * 1', '2026-01-27T00:00:00', '2026-02-01T09:00:00'],
  ['0 9 1 * 1', '2026-02-01T09:00:00', '2026-02-02T09:00:00'],
  ['0 9 */1 * 1', '2026-01-15T12:00:00', '2026-01-16T09:00:00'],
  ['0 9 * * 1', '2026-01-15T12:00:00', '2026-01-19T09:00:00'],
  ['0 0 * * 7', '2026-01-15T12:00:00', '2026-01-18T00:00:00'],
  ['5/20 * * * *', '2026-01-15T12:26:00', '2026-01-15T12:45:00'],
  ['0 0 29 2 *', '2026-01-15T12:00:00', '2028-02-29T00:00:00'],
  // Skipped by the clock in spring; shown twice in autumn, but run once.
  ['30 2 * * *', '2026-03-28T12:00:00', '2026-03-30T02:30:00'],
  ['30 2 * * *', '2026-10-25T02:30:00', '2026-10-26T02:30:00'],
])('cron "%s" from %s runs next at %s', (text, from, next) => {
  expect(nextRun(cron(text), at(from))).toBe(at(next))
})

test.each<[RoutineSchedule, string, string]>([
  [daily('09:00'), '2026-01-15T09:00:00', '2026-01-16T09:00:00'],
  [daily('7:05'), '2026-01-15T07:04:59', '2026-01-15T07:05:00'],
  [daily('02:30'), '2026-03-28T12:00:00', '2026-03-29T03:30:00'],
  [daily('02:30'), '2026-10-25T02:30:00', '2026-10-26T02:30:00'],
  [{ kind: 'weekly', time: '10:00', days: [4] }, '2026-01-15T10:00:00', '2026-01-22T10:00:00'],
  [{ kind: 'interval', everyMin: 90 }, '2026-01-15T10:07:00', '2026-01-15T11:37:00'],
])('%j from %s runs next at %s', (schedule, from, next) => {
  expect(nextRun(schedule, at(from))).toBe(at(next))
})

// Summer time is where the rules differ on purpose.
test.each(['*/7 3-5 * * *', '10,40 */6 1-7 * *', '0 12 13 * 5', '59 23 31 12 *', '0 0 29 2 1', '15 8-18/5 * 3,6 0-2'])(
  'an independent library finds the same next fifty runs of "%s"',
  (text) => {
    vi.stubEnv('TZ', 'UTC')
    let last = Date.now()
    for (const date of new Cron(text, { timezone: 'UTC' }).nextRuns(50, new Date())) {
      last = nextRun(cron(text), last) ?? 0
      expect(last).toBe(date.getTime())
    }
  },
)

test.each([
  ['* * * *', 'cron: нужно ровно 5 полей'],
  ['', 'cron: нужно ровно 5 полей'],
  ['*-5 * * * *', 'cron: поле минуты — «*-N» не бывает'],
  ['10-5 * * * *', 'cron: поле минуты — диапазон задом наперёд'],
  ['60 * * * *', 'cron: поле минуты — значение вне 0–59'],
  ['*/0 * * * *', 'cron: поле минуты — шаг должен быть ≥ 1'],
  ['0 9 * * MON', 'cron: поле день недели — непонятно «MON»'],
  ['0 9 0 * *', 'cron: поле день месяца — значение вне 1–31'],
])('cron "%s" is refused: %s', (text, error) => {
  expect(parseCron(text)).toEqual({ ok: false, error })
  expect(validateSchedule(cron(text))).toBe(error)
})

test.each<[object, string | undefined]>([
  [cron('0 0 30 2 *'), 'такой даты в календаре не бывает — запусков не будет'],
  [cron('0-4 1 * * *'), 'запуски чаще раза в 5 минут не нужны'],
  [cron('*/5 * * * *'), undefined],
  [daily('24:00'), 'укажите время в формате ЧЧ:ММ'],
  [daily('7:5'), 'укажите время в формате ЧЧ:ММ'],
  [{ kind: 'weekly', time: '09:00', days: [7, 8, 2.5] }, 'выберите хотя бы один день недели'],
  [{ kind: 'interval', everyMin: 4.4 }, 'интервал не меньше 5 минут'],
  [{ kind: 'yearly' }, 'неизвестный тип расписания'],
])('%j: %s', (schedule, error) => {
  expect(validateSchedule(schedule)).toBe(error)
  expect(normalizeSchedule(schedule) === undefined).toBe(error !== undefined)
})

test('a schedule keeps the well-formed fields of other kinds', () => {
  const given = { kind: 'interval', everyMin: 4.6, time: ' 07:30 ', days: [5, 1, 5, 9, '2'], cron: 7, extra: 1 }
  expect(normalizeSchedule(given)).toStrictEqual({ kind: 'interval', time: '07:30', days: [1, 5], everyMin: 5 })
})
