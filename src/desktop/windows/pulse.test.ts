import { expect, onTestFinished, test, vi } from 'vitest'
import type { Session } from '../protocol/devtools.ts'
import { watchPulse } from './pulse.ts'

test('a page that hangs is told of again and again, until it answers', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let answer = () => {}
  const send = () => new Promise<void>((resolve) => (answer = resolve))
  const emit = vi.fn()
  onTestFinished(watchPulse({ send, on: () => () => {} } as unknown as Session, emit, () => {}))
  const told = () => emit.mock.calls.flat()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(told()).toEqual(['unresponsive'])
  await vi.advanceTimersByTimeAsync(12_000)
  expect(told()).toEqual(['unresponsive', 'unresponsive'])
  answer()
  await vi.advanceTimersByTimeAsync(0)
  expect(told().at(-1)).toBe('responsive')
})
