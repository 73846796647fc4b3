import { expect, onTestFinished, test, vi } from 'vitest'
import { createPolling } from './polling.ts'

test('polling looks once more after the last call, then leaves no timer, and begins again when called', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const poll = vi.fn()
  const polling = createPolling(poll, 100)

  polling.continueFor(100)
  vi.advanceTimersByTime(90)
  polling.continueFor(100)
  vi.advanceTimersByTime(1000)
  expect(poll).toHaveBeenCalledTimes(2)
  expect(vi.getTimerCount()).toBe(0)

  polling.continueFor(Number.POSITIVE_INFINITY)
  vi.advanceTimersByTime(1000)
  expect(poll).toHaveBeenCalledTimes(12)
})
