import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { startUpkeep } from './upkeep.ts'
import { mayRemove } from './upkeep-rest.ts'

test('what nobody needs is removed after the start and every day, also when one step fails', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => failed.mockRestore())
  const order: string[] = []
  const kept = vi.fn()
  const slow = () => new Promise<void>((resolve) => setTimeout(() => resolve(void order.push('slow')), 1000))
  const steps = [
    { name: 'slow', run: slow },
    { name: 'broken', run: () => Promise.reject(new Error('занято')) },
    { name: 'last', run: () => order.push('last') },
    { name: 'keeper', keeps: true, run: () => kept() },
  ] as const
  const isDue = vi.fn(async () => true)
  startUpkeep(steps, isDue)
  expect(order).toEqual([])
  await vi.advanceTimersByTimeAsync(120_000)
  expect(order).toEqual(['slow', 'last'])
  isDue.mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('диск полон'))
  await vi.advanceTimersByTimeAsync(4 * 86_400_000)
  expect([isDue.mock.calls.length, order.length, failed.mock.calls.length]).toEqual([5, 6, 4])
  expect(kept).toHaveBeenCalledTimes(5)
  vi.setSystemTime(Date.now() + 20 * 86_400_000) // the machine slept
  await vi.advanceTimersByTimeAsync(301_000)
  expect(kept).toHaveBeenCalledTimes(6)
})

test.each<[string, { days: number[]; lost?: number; removes: number[] }]>([
  ['a new profile', { days: [0, 1, 6, 7, 8], removes: [7, 8] }],
  [
    'a clock that is wrong once, whatever is started meanwhile',
    { days: [0, 7, 26_000, 26_001, 8, 15], removes: [7, 15] },
  ],
  ['a clock that begins anew', { days: [0, 7, -20_000, 8, 15], removes: [7, 15] }],
  ['a clock that goes back an hour', { days: [0, 7, 6.96, 7.1], removes: [7, 7.1] }],
  ['a long absence', { days: [0, 7, 50, 51, 57], removes: [7, 57] }],
  ['a list of projects that was lost', { days: [0, 7, 9, 38, 39], lost: 8, removes: [7, 38, 39] }],
])('nothing is removed for a while: %s', async (_, { days, lost, removes }) => {
  const folder = mkdtempSync(join(tmpdir(), 'upkeep-'))
  onTestFinished(() => removeFolder(folder))
  const at = (day: number) => 1.8e12 + day * 86_400_000
  const removed: number[] = []
  for (const day of days) {
    const lostAt = lost !== undefined && day >= lost ? at(lost) : 0
    if (await mayRemove(join(folder, 'upkeep.json'), lostAt, at(day))) removed.push(day)
  }
  expect(removed).toEqual(removes)
})
