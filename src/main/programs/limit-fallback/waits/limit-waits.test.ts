import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { LimitWaits, type WaitOutcome, waitFile } from './limit-waits.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

const folder = mkdtempSync(join(tmpdir(), 'waits-'))
const path = join(folder, 'limit-wait.json')
const file = waitFile(path)
afterAll(() => removeFolder(folder))

let outcomes: (WaitOutcome | Error)[]
/** the minutes at which each pane was to go on */
let fired: [pane: string, minute: number][]
let postponed: number[]
let heldUp: number[]
let lost: string[]

function createWaits(): LimitWaits {
  return new LimitWaits({
    file,
    clock: systemClock,
    async fire({ paneId }) {
      fired.push([paneId, Date.now() / MINUTE])
      const outcome = outcomes.shift() ?? { status: 'done' }
      if (outcome instanceof Error) throw outcome
      return outcome
    },
    postponed: ({ fireAt }) => postponed.push(fireAt / MINUTE),
    heldUp: () => heldUp.push(Date.now() / MINUTE),
    lost: ({ paneId }, why) => lost.push(`${paneId} ${why}`),
  })
}
const wait = (paneId: string, minutes: number, provider: 'claude' | 'codex' = 'claude') => ({
  paneId,
  provider,
  conversationId: 'c',
  sessionId: 's',
  resetsAt: Date.now() + minutes * MINUTE,
})
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const stored = async () => {
  await file.flush()
  return JSON.parse(readFileSync(path, 'utf8')).waits.map(({ paneId }: { paneId: string }) => paneId)
}

beforeEach(() => {
  vi.useFakeTimers({ now: 0, toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  outcomes = []
  fired = []
  postponed = []
  heldUp = []
  lost = []
})
afterEach(async () => {
  vi.useRealTimers()
  await file.write({ v: 1, waits: [] })
})

test('panes go on a little after their resets, once; a newer wait replaces the older one', async () => {
  const waits = createWaits()
  waits.arm(wait('claude', 10))
  waits.arm(wait('codex', 10, 'codex'))
  waits.arm(wait('past', -60))
  waits.arm(wait('replaced', 5))
  waits.arm(wait('replaced', 30 * 60))
  waits.arm(wait('cancelled', 5))
  expect(waits.cancel('cancelled')).toBe(true)
  await pass(31 * HOUR)
  expect(fired).toEqual([
    ['past', 3],
    ['codex', 11],
    ['claude', 13],
    ['replaced', 1803],
  ])
  expect([lost, await stored()]).toEqual([[], []])
})

test('a wait ends with the setting that armed it, one of the user only when nothing is to happen at limits', async () => {
  const waits = createWaits()
  waits.arm(wait('armed', 10))
  waits.arm({ ...wait('chosen', 10), byUser: true })
  expect(waits.heed({ off: false, autoResume: true })).toEqual([])
  expect(waits.heed({ off: false, autoResume: false })).toEqual(['armed'])
  expect(await stored()).toEqual(['chosen'])
  const next = createWaits()
  await next.load()
  expect(next.heed({ off: false, autoResume: false })).toEqual([])
  expect(next.heed({ off: true, autoResume: true })).toEqual(['chosen'])
  waits.cancel('chosen')
  await pass(HOUR)
  expect(fired).toEqual([])
})

test('what the user has called off at a limit is known in the next run, until its pane is no more', async () => {
  const off = { paneId: 'p', key: 'turn', declined: true }
  createWaits().callOff(off)
  await file.flush()
  const next = createWaits()
  await next.load()
  next.arm(wait('other', 10))
  await file.flush()
  expect((await waitFile(path).load()).calledOff).toEqual([off])
  next.forget('p')
  expect(next.calledOff('p')).toBeUndefined()
  next.cancel('other')
})

test('a pane that is never ready is tried thirty times; the count begins anew with a limit that lasts on', async () => {
  const waits = createWaits()
  outcomes = [new Error('no window'), { status: 'retry', at: 3 * HOUR }, ...Array(40).fill({ status: 'retry' })]
  waits.arm(wait('p', 0))
  await pass(5 * HOUR)
  const minutes = fired.map(([, minute]) => minute)
  expect(minutes.slice(0, 4)).toEqual([3, 4, 180, 181])
  expect(minutes).toHaveLength(2 + 30)
  expect(postponed).toEqual(minutes.slice(1))
  expect(lost).toEqual(['p gaveUp'])

  outcomes = [{ status: 'drop' }]
  waits.arm(wait('moved on', 0))
  await pass(HOUR)
  expect(lost).toEqual(['p gaveUp', 'moved on drop'])
})

test('a pane whose VPN is away all night tells so once and goes on when it is back, but not a day later', async () => {
  const closed: WaitOutcome = { status: 'retry', heldBy: 'network' }
  const waits = createWaits()
  outcomes = Array(40).fill(closed)
  waits.arm(wait('p', 0))
  await pass(HOUR)
  expect([fired.at(-1), heldUp, lost, await stored()]).toEqual([['p', 43], [5], [], []])

  outcomes = Array(3).fill(closed)
  waits.arm(wait('p', 0))
  await pass(4 * MINUTE)
  vi.setSystemTime(27 * HOUR)
  await pass(MINUTE)
  expect([lost, await stored()]).toEqual([['p late'], []])
})

test('the next run takes up the waits, but for those of another day and what is no wait', async () => {
  const known = (paneId: string, fireAt: number) => ({ ...wait(paneId, 0), resetsAt: fireAt, fireAt, armedAt: 1 })
  vi.setSystemTime(100 * HOUR)
  const waits = [
    known('overdue', 98 * HOUR),
    known('stale', 75 * HOUR),
    known('ahead', 101 * HOUR),
    { ...known('other program', 101 * HOUR), provider: 'opencode' },
    { paneId: 'without times', provider: 'claude' },
  ]
  writeFileSync(path, JSON.stringify({ v: 1, waits }))
  const next = createWaits()
  await next.load()
  expect([await stored(), lost]).toEqual([['overdue', 'ahead'], ['stale late']])
  await pass(0)
  expect(fired).toEqual([['overdue', 6000]])
  await pass(HOUR)
  expect(fired).toEqual([
    ['overdue', 6000],
    ['ahead', 6060],
  ])
})

test('a wait follows the clock of a machine that slept or whose clock was set', async () => {
  const waits = createWaits()
  waits.arm(wait('told', 7 * 60))
  vi.setSystemTime(8 * HOUR) // timers stood still meanwhile
  waits.poke()
  await pass(0)
  expect(fired).toHaveLength(1)

  waits.arm(wait('not told', 7 * 60))
  vi.setSystemTime(16 * HOUR)
  await pass(MINUTE)
  expect(fired).toHaveLength(2)

  waits.arm(wait('set back', 10))
  vi.setSystemTime(15 * HOUR)
  await pass(30 * MINUTE)
  expect(fired).toHaveLength(2)
})

test('a wait that is cancelled or replaced while it fires is neither armed again nor lost', async () => {
  let finish: (outcome: WaitOutcome) => void = () => expect.fail('It has not fired')
  const fire = () =>
    new Promise<WaitOutcome>((resolve) => {
      finish = resolve
    })
  const slow = new LimitWaits({
    file,
    clock: systemClock,
    fire,
    postponed: () => {},
    heldUp: () => {},
    lost: () => lost.push('lost'),
  })
  slow.arm(wait('p', 0))
  await pass(3 * MINUTE)
  const next = slow.arm(wait('p', 60))
  finish({ status: 'drop' })
  await pass(0)
  expect([slow.get('p')?.fireAt, lost]).toEqual([next, []])

  await pass(70 * MINUTE)
  slow.cancel('p')
  finish({ status: 'retry' })
  await pass(0)
  expect([slow.get('p'), lost, await stored()]).toEqual([undefined, [], []])
})
