import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TitleDelivery } from './title-delivery.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a value is tried again with growing pauses, sixteen times at most', async () => {
  const start = Date.now()
  const tries: number[] = []
  const delivery = new TitleDelivery(async () => {
    tries.push((Date.now() - start) / 1000)
    throw new Error('no window yet')
  })
  delivery.push('t1', 'title')
  await vi.advanceTimersByTimeAsync(600_000)
  const pauses = tries.slice(1).map((time, index) => time - tries[index]!)
  expect(pauses).toEqual([1, 1, 2, 2, 4, 4, 8, 8, 15, 15, 15, 15, 15, 15, 15])
})

test('a newer value takes the place of the one that waits', async () => {
  const send = vi.fn().mockRejectedValueOnce(new Error('no window yet')).mockResolvedValue(undefined)
  const delivery = new TitleDelivery(send)
  delivery.push('t1', 'old')
  await vi.advanceTimersByTimeAsync(500)
  delivery.push('t1', 'new')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(send.mock.calls).toEqual([
    ['t1', 'old'],
    ['t1', 'new'],
  ])
})
