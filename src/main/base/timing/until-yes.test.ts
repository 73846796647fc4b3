import { expect, onTestFinished, test, vi } from 'vitest'
import { untilYes } from './until-yes.ts'

test('a no is asked again a minute later, a yes never', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const ask = vi.fn(async () => true).mockResolvedValueOnce(false)
  const works = untilYes(ask)
  expect([await works(), await works()]).toEqual([false, false])
  vi.advanceTimersByTime(60_000)
  expect([await works(), await works()]).toEqual([true, true])
  vi.advanceTimersByTime(60_000)
  expect([await works(), ask.mock.calls.length]).toEqual([true, 2])
})
