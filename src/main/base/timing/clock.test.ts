import { expect, onTestFinished, test, vi } from 'vitest'
import { afterAwake, awakeClock, steadyClock } from './clock.ts'

test("the steady clock goes on when the system's is set back", () => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'] })
  const before = steadyClock.now()
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(steadyClock.now()).toBeGreaterThanOrEqual(before)
})

test('the time that the machine sleeps is left out where the system counts it', () => {
  let time = 0
  const now = awakeClock(() => time)
  const after = (ms: number) => {
    time += ms
    return now()
  }
  expect([after(30_000), after(5 * 3_600_000), after(1000)]).toEqual([30_000, 30_000, 31_000])
})

test('a limit for work on this machine stands still while it sleeps', () => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers()
  const atLimit = vi.fn()
  afterAwake(1_800_000, atLimit)
  vi.advanceTimersByTime(60_000)
  // After a sleep, however long it was, a timer that came due meanwhile fires at once.
  vi.advanceTimersToNextTimer()
  vi.advanceTimersByTime(1_729_999)
  expect(atLimit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(atLimit).toHaveBeenCalledOnce()

  afterAwake(60_000, atLimit).cancel()
  expect(vi.getTimerCount()).toBe(0)
})

test('no limit keeps the application from ending', () => {
  const holding = () => process.getActiveResourcesInfo().filter((name) => name === 'Timeout').length
  const before = holding()
  const limit = afterAwake(60_000, () => {})
  onTestFinished(limit.cancel)
  expect(holding()).toBe(before)
})
