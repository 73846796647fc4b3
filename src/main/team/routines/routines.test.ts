import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextRun, type Routine, type RoutineSchedule } from '#shared/team/teammates'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { RoutineScheduler, type SchedulerDeps } from './scheduler.ts'
import { RoutinesStore, routinesFile } from './store.ts'

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000]
const at = (time: string) => new Date(time).getTime()

let folder: string
const stores: RoutinesStore[] = []
const fileOf = () => join(folder, 'routines.json')

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'routines-'))
  vi.stubEnv('TZ', 'Europe/Berlin')
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: at('2026-01-01T00:00:00') })
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  await Promise.all(stores.splice(0).map((store) => store.flush()))
  removeFolder(folder)
})

/** One life of the application. */
function startLife(given: Partial<SchedulerDeps> = {}, file = routinesFile(fileOf())) {
  const store = new RoutinesStore(file, () => {})
  stores.push(store)
  let chats = 0
  const deps = {
    store,
    enabled: () => true,
    run: vi.fn<SchedulerDeps['run']>(async () => ({ chatId: `chat-${++chats}` })),
    hasPlace: () => true,
    isServed: async () => true,
    isRunActive: () => false,
    missed: vi.fn<SchedulerDeps['missed']>(),
    ...given,
  }
  const scheduler = new RoutineScheduler(deps)
  const save = (schedule: RoutineSchedule, name = 'Тесты') =>
    store.save({ agentId: 'ag-1', name, instruction: 'Прогони тесты', schedule })
  const runs = (id: string) => store.get(id)?.runs ?? []
  return { store, scheduler, save, runs, run: deps.run, missed: deps.missed }
}

const daily = (time: string): RoutineSchedule => ({ kind: 'daily', time })

test('a year over both changes of summer time, with sleep and restarts: no run twice, none silently missed', async () => {
  const schedules: RoutineSchedule[] = [
    daily('02:30'),
    { kind: 'weekly', time: '23:59', days: [0, 6] },
    { kind: 'cron', cron: '30 2 * * *' },
    { kind: 'cron', cron: '0 9 1 * 1' },
    { kind: 'interval', everyMin: 7 * 60 },
  ]
  // The thousands of writes would take a minute on a disk.
  let stored = '{"routines":[]}'
  const file = {
    path: fileOf(),
    load: async () => JSON.parse(stored),
    async write(value: unknown) {
      stored = JSON.stringify(value)
    },
    flush: async () => {},
  }
  /** Every record of the year, by the id of its run. */
  const seen = new Map<string, { routine: Routine; startedAt: number; status: string }>()
  const launched: string[] = []
  const begin = async () => {
    const run: SchedulerDeps['run'] = async ({ id }, runId) => {
      launched.push(`${id} ${runId}`)
      return { chatId: runId }
    }
    const life = startLife({ run }, file)
    await life.store.init()
    return life
  }
  let life = await begin()
  for (const [i, schedule] of schedules.entries()) await life.save(schedule, `r${i}`)
  const ids = life.store.list().map(({ id }) => id)

  /** Of each routine: the time until which every due run has its record. */
  const covered = new Map(ids.map((id) => [id, Date.now()]))
  let step = 0
  for (const end = at('2027-01-01T00:00:00'); Date.now() < end; step++) {
    const next = Math.min(...life.store.list().map(({ nextRunAt = end }) => nextRunAt))
    // Mostly in time, sometimes after a sleep of some hours or a weekend.
    const late = step % 17 === 0 ? 5 * HOUR : step % 101 === 0 ? 2.5 * DAY : step % 5 === 0 ? 14 * MINUTE : 0
    vi.setSystemTime(Math.max(next, Date.now()) + late)
    if (step % 23 === 0) {
      life.scheduler.stop()
      await life.store.flush()
      life = await begin()
    }
    await life.scheduler.start()
    await life.scheduler.poke()

    for (const routine of life.store.list()) {
      for (const { id, startedAt, status } of routine.runs) {
        const key = `${routine.id} ${id}`
        if (seen.has(key)) continue
        seen.set(key, { routine, startedAt, status })
        // The record stands for the first run that was due since the last one.
        const due = nextRun(routine.schedule, covered.get(routine.id)!)!
        expect(startedAt - due, `${routine.name}: ${new Date(due)}`).toBeGreaterThanOrEqual(0)
        expect(startedAt - due).toBeLessThanOrEqual(status === 'missed' ? 0 : 15 * MINUTE)
        covered.set(routine.id, Date.now())
      }
      const overdue = nextRun(routine.schedule, covered.get(routine.id)!)!
      expect(overdue, `${routine.name} has no record`).toBeGreaterThan(Date.now())
    }
  }
  life.scheduler.stop()
  expect(new Set(launched).size).toBe(launched.length)
  const started = [...seen.values()].filter(({ status }) => status !== 'missed')
  expect(started.length).toBe(launched.length)
  expect(launched.length).toBeGreaterThan(1000)
  expect(seen.size - started.length).toBeGreaterThan(50)
})

test('what came due while the application was closed is recorded as missed, once, and the next run is as usual', async () => {
  const before = startLife()
  const { id } = await before.save(daily('09:00'))
  vi.setSystemTime(at('2026-01-04T10:00:00'))
  const { scheduler, store, runs, run, missed } = startLife()
  await scheduler.start()
  expect(run).not.toHaveBeenCalled()
  const error = 'приложение было закрыто или компьютер спал'
  expect(runs(id)).toMatchObject([{ status: 'missed', startedAt: at('2026-01-01T09:00'), endedAt: Date.now(), error }])
  expect(missed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id }), error)
  expect(store.get(id)?.nextRunAt).toBe(at('2026-01-05T09:00'))
  scheduler.stop()
})

test.each([
  ['Asia/Tokyo', '2026-01-03T09:00+09:00', ['missed', 'running']],
  ['America/New_York', '2026-01-02T09:00-05:00', ['running']],
])('the next run in %s comes at the hour that was set in Berlin', async (zone, next, told) => {
  const { scheduler, store, save, run, runs } = startLife()
  const { id } = await save(daily('09:00'))
  vi.setSystemTime(at('2026-01-01T09:00'))
  await scheduler.start()
  // He arrives in the evening, and the machine has slept since.
  vi.setSystemTime(at('2026-01-02T08:30'))
  vi.stubEnv('TZ', zone)
  await scheduler.poke()
  expect(new Date(store.get(id)!.nextRunAt!)).toEqual(new Date(next))
  expect(runs(id).map(({ status }) => status)).toEqual(told)
  expect(run).toHaveBeenCalledOnce()
  scheduler.stop()
})

test('a run by hand does not take the place of the one that comes later that day in another time zone', async () => {
  const { scheduler, store, save } = startLife()
  const { id } = await save(daily('09:00'))
  vi.setSystemTime(at('2026-01-01T07:00'))
  await scheduler.start()
  await scheduler.runNow(id)
  vi.stubEnv('TZ', 'Europe/London')
  await scheduler.poke()
  expect(new Date(store.get(id)!.nextRunAt!)).toEqual(new Date('2026-01-01T09:00Z'))
  scheduler.stop()
})

test('a clock that was far ahead has put off no run; a small correction repeats none', async () => {
  const { scheduler, store, save, run } = startLife()
  const ids = [await save(daily('09:00')), await save({ kind: 'interval', everyMin: 60 })].map(({ id }) => id)
  const next = () => ids.map((id) => store.get(id)?.nextRunAt)
  vi.setSystemTime(at('2030-05-01T12:00'))
  await scheduler.start()
  vi.setSystemTime(at('2026-01-01T08:30'))
  await scheduler.poke()
  expect(next()).toEqual([at('2026-01-01T09:00'), at('2026-01-01T09:30')])
  vi.setSystemTime(at('2026-01-01T09:05'))
  await scheduler.poke()
  vi.setSystemTime(at('2026-01-01T08:55'))
  await scheduler.poke()
  expect(run).toHaveBeenCalledOnce()
  expect(next()).toEqual([at('2026-01-02T09:00'), at('2026-01-01T09:30')])
  scheduler.stop()
})

test('a run starts by itself when it is due, and its end is recorded', async () => {
  const { scheduler, save, runs, run } = startLife()
  const { id } = await save(daily('09:00'))
  await scheduler.start()
  await vi.advanceTimersByTimeAsync(9 * HOUR - 1)
  expect(run).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  await vi.waitFor(() => expect(runs(id)).toMatchObject([{ status: 'running', chatId: 'chat-1' }]))
  scheduler.markRunEnded(runs(id)[0]!.id, 'error', 'x'.repeat(1000))
  expect(runs(id)).toMatchObject([{ status: 'error', endedAt: Date.now(), error: 'x'.repeat(400) }])
  scheduler.stop()
})

test('a five-minute routine whose chat works for hours has one run, the rest are skipped', async () => {
  let works = true
  const { scheduler, store, save, runs, run } = startLife({ isRunActive: () => works })
  const { id } = await save({ kind: 'interval', everyMin: 5 })
  const report = { id: 'before', status: 'done', startedAt: 1, chatId: 'good' } as const
  store.patch(id, { runs: [report] })
  await scheduler.start()
  for (let i = 0; i < 30; i++) {
    vi.setSystemTime(Date.now() + 5 * MINUTE)
    await scheduler.poke()
  }
  expect(run).toHaveBeenCalledOnce()
  // Otherwise they would have pushed the last good report off the list.
  const skipped = { status: 'skipped', endedAt: Date.now(), error: 'прошлый прогон ещё идёт' }
  expect(runs(id)).toMatchObject([skipped, { status: 'running' }, report])

  works = false
  vi.setSystemTime(Date.now() + 5 * MINUTE)
  await scheduler.poke()
  expect(run).toHaveBeenCalledTimes(2)
  expect(runs(id).filter(({ status }) => status === 'running')).toHaveLength(1)
  scheduler.stop()
})

test('who turns routines off while several begin stops those that have not, and is called for none of them later', async () => {
  let isOn = true
  const run = vi.fn(async () => {
    isOn = false
    return { chatId: 'chat' }
  })
  const missed = vi.fn()
  const { scheduler, save } = startLife({ enabled: () => isOn, run, missed })
  for (const name of ['а', 'б', 'в']) await save(daily('09:00'), name)
  await scheduler.start()
  vi.setSystemTime(at('2026-01-01T09:00:00'))
  await scheduler.poke()
  expect(run).toHaveBeenCalledOnce()
  vi.setSystemTime(at('2026-01-01T12:00:00'))
  isOn = true
  await scheduler.poke()
  expect([run.mock.calls.length, missed.mock.calls.length]).toEqual([1, 0])
})

test('a start that never ends holds up no other routine', async () => {
  const started: string[] = []
  const { scheduler, save } = startLife({
    async run({ name }) {
      started.push(name)
      return name === 'a' ? new Promise(() => {}) : { chatId: 'c' }
    },
  })
  for (const name of ['b', 'a']) await save(daily('09:00'), name)
  vi.setSystemTime(at('2026-01-01T09:00'))
  const check = scheduler.start()
  await vi.waitFor(() => expect(started).toEqual(['a']))
  await vi.advanceTimersByTimeAsync(MINUTE)
  await check
  await vi.waitFor(() => expect(started).toEqual(['a', 'b']))
  scheduler.stop()
})

test.each([
  ['уже 8 чатов работают одновременно', 'skipped'],
  ['агент рутины удалён', 'error'],
])(
  'a start refused with "%s" is recorded as %s and calls the user; asked for by hand it always fails',
  async (reason, status) => {
    const run = () => Promise.reject(new Error(reason))
    const { scheduler, store, save, runs, missed } = startLife({ run })
    const { id } = await save(daily('09:00'))
    await store.setEnabled(id, false)
    await expect(scheduler.runNow(id)).rejects.toThrow(reason)
    expect(runs(id)).toMatchObject([{ status: 'error', error: reason }])
    expect(store.get(id)?.nextRunAt).toBe(at('2026-01-01T09:00'))
    // He sees it fail.
    expect(missed).not.toHaveBeenCalled()

    await store.setEnabled(id, true)
    vi.setSystemTime(at('2026-01-01T09:00'))
    await scheduler.start()
    expect(runs(id)[0]).toMatchObject({ status, error: reason })
    expect(missed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id }), reason)
    scheduler.stop()
  },
)

test('a run that was under way when the application ended reads as broken off, also when the quit ended its chat', async () => {
  const { scheduler, store, save, runs } = startLife()
  const { id } = await save(daily('09:00'))
  await scheduler.start()
  await scheduler.runNow(id)
  scheduler.stop()
  scheduler.markRunEnded(runs(id)[0]!.id, 'done')
  await store.flush()
  const after = startLife()
  await after.store.init()
  expect(after.runs(id)).toMatchObject([{ status: 'error', error: 'приложение перезапустилось во время прогона' }])
})

test('a run that an update has cut off goes on with its chat, and no other begins beside it', async () => {
  const before = startLife()
  const { id } = await before.save({ kind: 'interval', everyMin: 5 })
  const { chatId } = await before.scheduler.runNow(id)
  await before.store.flush()
  vi.setSystemTime(Date.now() + 5 * MINUTE)

  const { scheduler, runs, run } = startLife({ isRunActive: (one) => one.chatId === chatId })
  await scheduler.start()
  expect(run).not.toHaveBeenCalled()
  const [skipped, resumed] = runs(id)
  expect([skipped, resumed]).toMatchObject([{ status: 'skipped' }, { status: 'running', error: undefined }])
  scheduler.markRunEnded(resumed!.id, 'done')
  expect(runs(id)[1]).toMatchObject({ status: 'done', chatId })
  scheduler.stop()
})

test('a run that goes on after an update and ends before the first look at the schedules reads as done', async () => {
  const before = startLife()
  const { id } = await before.save(daily('09:00'))
  await before.scheduler.runNow(id)
  await before.store.flush()
  const { scheduler, store, runs } = startLife()
  await store.init()
  const [run] = runs(id)
  // When its chat is read for the first time.
  scheduler.markRunEnded(run!.id, 'error', 'Прервано перезапуском')
  expect(runs(id)).toEqual([run])
  scheduler.markRunEnded(run!.id, 'done')
  expect(runs(id)).toMatchObject([{ status: 'done', error: undefined }])
})

test('saving keeps the next run unless the schedule has changed, and checks what it gets', async () => {
  const { store, save } = startLife()
  const first = await save(daily('09:00'))
  const input = { ...first, name: 'Другое имя', nextRunAt: 5, runs: [{ id: 'x', startedAt: 1, status: 'done' }] }
  vi.setSystemTime(at('2026-01-01T12:00'))
  expect(await store.save(input)).toMatchObject({ name: 'Другое имя', nextRunAt: first.nextRunAt, runs: [] })
  expect(await store.save({ ...input, schedule: daily('08:00') })).toMatchObject({ nextRunAt: at('2026-01-02T08:00') })
  expect(await store.setEnabled(first.id, true)).toMatchObject({ nextRunAt: at('2026-01-02T08:00') })

  const refused = (change: object) => expect(store.save({ ...input, ...change })).rejects
  await refused({ schedule: {} }).toThrow('неизвестный тип расписания')
  await refused({ schedule: undefined }).toThrow('укажите время в формате ЧЧ:ММ')
  await refused({ schedule: { kind: 'interval', everyMin: '30' } }).toThrow('расписание не разобрано')
  await refused({ instruction: ' ' }).toThrow('у рутины должны быть агент, имя и инструкция')
  await refused({ agentId: 'a b' }).toThrow('у рутины должны быть агент, имя и инструкция')
  expect(store.list()).toHaveLength(1)
})

test.each([
  ['one bad routine', (text: string) => text.replace('"ag-1"', '"a b"'), 1],
  ['text that is no JSON', (text: string) => text.slice(0, 100), 1],
])('a file with %s is kept aside and hides nothing else', async (_, damage, left) => {
  const { store, save } = startLife()
  await save(daily('09:00'), 'a')
  await save(daily('10:00'), 'b')
  await store.flush()
  const damaged = damage(readFileSync(fileOf(), 'utf8'))
  writeFileSync(fileOf(), damaged)

  const after = startLife()
  await after.store.init()
  expect(after.store.list()).toHaveLength(left)
  await after.save(daily('11:00'), 'c')
  const kept = readdirSync(folder).filter((name) => name.includes('.broken-'))
  expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([damaged])
  const again = startLife()
  await again.store.init()
  expect(again.store.list()).toHaveLength(left + 1)
  expect(readdirSync(folder).filter((name) => name.includes('.broken-'))).toHaveLength(1)
})

test('the end of a run reaches the pages also when it cannot be written', async () => {
  const told: string[] = []
  let isFull = false
  const write = async () => {
    if (isFull) throw new Error('ENOSPC')
  }
  const file = { path: fileOf(), load: async () => ({ routines: [] }), write, flush: async () => {} }
  const store = new RoutinesStore(file, ([routine]) => told.push(`${routine?.runs[0]?.status}`))
  const { id } = await store.save({
    agentId: 'a',
    name: 'Отчёт',
    instruction: 'собери',
    schedule: { kind: 'daily', time: '09:00' },
  })
  const run = { id: 'r', startedAt: 1 }
  store.patch(id, { runs: [{ ...run, status: 'running' }] })
  await vi.waitFor(() => expect(told.at(-1)).toBe('running'))
  isFull = true
  store.patch(id, { runs: [{ ...run, status: 'done', endedAt: 2 }] })
  await vi.waitFor(() => expect(told.at(-1)).toBe('done'))
})

test.each([
  ['begins as soon as there is one', 5, 5],
  ['is tried once more before it would count as missed', 60, 13],
])('a routine for which there is no place %s', async (_, free, begins) => {
  const due = at('2026-01-01T09:00')
  const { scheduler, save, runs } = startLife({ hasPlace: () => Date.now() >= due + free * MINUTE })
  const { id } = await save(daily('09:00'))
  vi.setSystemTime(due)
  await scheduler.start()
  await vi.advanceTimersByTimeAsync(begins * MINUTE - 5000)
  expect(runs(id)).toEqual([])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(runs(id)).toHaveLength(1)
  scheduler.stop()
})

test.each([
  ['as soon as the network is back', 1, 1],
  ['after two minutes even without a network', 60, 2],
])('a run that came due in a short sleep begins %s', async (_, back, begins) => {
  const woken = at('2026-01-01T09:05')
  const { scheduler, save, runs } = startLife({ isServed: async () => Date.now() >= woken + back * MINUTE })
  const { id } = await save(daily('09:00'))
  await scheduler.start()
  vi.setSystemTime(woken)
  await scheduler.poke()
  await vi.advanceTimersByTimeAsync(begins * MINUTE - 5000)
  expect(runs(id)).toEqual([])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(runs(id)).toMatchObject([{ status: 'running' }])
  scheduler.stop()
})

test('a run that comes due while the computer is awake begins without a look at the network', async () => {
  const { scheduler, save, runs } = startLife({ isServed: async () => false })
  const { id } = await save(daily('00:10'))
  await scheduler.start()
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  expect(runs(id)).toMatchObject([{ status: 'running' }])
  scheduler.stop()
})

test.each([
  ['every half an hour', { kind: 'interval', everyMin: 30 } as const, 30, 'Лимит исчерпан'],
  ['once a day', daily('00:30'), 24 * 60, undefined],
])('of a routine that fails %s, the user knows why the last run has: %s', async (_, schedule, minutes, known) => {
  const run = vi.fn<SchedulerDeps['run']>(async () => ({ chatId: 'c' }))
  const { scheduler, save, runs } = startLife({ run })
  const { id } = await save(schedule)
  await scheduler.start()
  const given = () => run.mock.lastCall?.[2]
  async function pass(time: number) {
    vi.setSystemTime(Date.now() + time * MINUTE)
    await scheduler.poke()
  }
  await pass(30)
  expect(given()).toBeUndefined()
  const fail = () => scheduler.markRunEnded(runs(id)[0]!.id, 'error', 'Лимит исчерпан')
  fail()
  await pass(minutes)
  expect([run.mock.calls.length, given()]).toEqual([2, known])
  fail()
  await scheduler.runNow(id)
  expect(given()).toBeUndefined()
  scheduler.stop()
})
