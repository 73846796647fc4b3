import { expect, onTestFinished, test, vi } from 'vitest'
import { startUpkeep } from './upkeep.ts'

test('what nobody needs is removed after the start and every day, also when one step fails', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => failed.mockRestore())
  const order: string[] = []
  const slow = () => new Promise<void>((resolve) => setTimeout(() => resolve(void order.push('slow')), 1000))
  startUpkeep([
    { name: 'slow', run: slow },
    { name: 'broken', run: () => Promise.reject(new Error('занято')) },
    { name: 'last', run: () => order.push('last') },
  ])
  expect(order).toEqual([])
  await vi.advanceTimersByTimeAsync(120_000)
  expect(order).toEqual(['slow', 'last'])
  await vi.advanceTimersByTimeAsync(2 * 86_400_000)
  expect([order.length, failed.mock.calls.length]).toEqual([6, 3])
})
