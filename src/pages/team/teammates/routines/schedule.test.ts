import { expect, test } from 'vitest'
import type { RoutineSchedule } from '#shared/team/teammates'
import { describeSchedule, fmtNextRun, scheduleOf } from './schedule.ts'

test.each<[RoutineSchedule, string]>([
  [{ kind: 'daily' }, 'Каждый день в 09:00'],
  [{ kind: 'weekly', days: [] }, 'Ни в один день в 09:00'],
  [{ kind: 'weekly', days: [0, 5, 1], time: '10:00' }, 'Пн, пт, вс в 10:00'],
  [{ kind: 'weekly', days: [0, 1, 2, 3, 4, 5, 6] }, 'Каждый день в 09:00'],
  [{ kind: 'interval', everyMin: 3 }, 'Каждые 5 мин'],
  [{ kind: 'interval', everyMin: 90 }, 'Каждые 90 мин'],
  [{ kind: 'interval' }, 'Каждые 1 час'],
  [{ kind: 'interval', everyMin: 300 }, 'Каждые 5 часов'],
  [{ kind: 'interval', everyMin: 2880 }, 'Каждые 2 дня'],
  [{ kind: 'cron', cron: '' }, 'cron: * * * * *'],
])('%j', (schedule, text) => {
  expect(describeSchedule(schedule)).toBe(text)
})

const at = (day: number, hour: number, minute: number, second = 0) =>
  new Date(2026, 0, day, hour, minute, second).getTime()

test.each([
  [undefined, at(10, 12, 0), '—'],
  [at(10, 12, 0), at(10, 12, 0), 'вот-вот'],
  [at(10, 12, 0, 20), at(10, 12, 0), 'через 0 мин'],
  [at(10, 12, 0, 40), at(10, 12, 0), 'через 1 мин'],
  [at(10, 12, 59, 40), at(10, 12, 0), 'через 1 ч'],
  [at(10, 14, 5), at(10, 12, 0), 'через 2 ч 05 мин'],
  [at(11, 0, 10), at(10, 23, 30), 'через 40 мин'],
  [at(11, 0, 30), at(10, 23, 0), 'завтра 00:30'],
  [at(12, 9, 0), at(10, 23, 0), '12.01 09:00'],
])('the run at %s, seen at %s, is %s', (time, now, text) => {
  expect(fmtNextRun(time, now)).toBe(text)
})

test('the time of day stays between daily and weekly, and nothing of another kind is sent along', () => {
  const weekly = scheduleOf('weekly', { kind: 'daily', time: '18:30' })
  expect(weekly).toEqual({ kind: 'weekly', time: '18:30', days: [1, 2, 3, 4, 5] })
  expect(scheduleOf('interval', weekly)).toEqual({ kind: 'interval', everyMin: 60 })
  expect(scheduleOf('daily', scheduleOf('interval', weekly))).toEqual({ kind: 'daily', time: '09:00' })
})
