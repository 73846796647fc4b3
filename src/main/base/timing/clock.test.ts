import { expect, onTestFinished, test, vi } from 'vitest'
import { steadyClock } from './clock.ts'

test("the steady clock goes on when the system's is set back", () => {
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'] })
  const before = steadyClock.now()
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(steadyClock.now()).toBeGreaterThanOrEqual(before)
})
