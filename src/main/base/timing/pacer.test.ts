import { expect, test, vi } from 'vitest'
import { sortPaced } from './pacer.ts'

test('a long list is sorted with turns for other work in between', async () => {
  const { compare } = new Intl.Collator('ru', { numeric: true })
  const names = Array.from({ length: 50_000 }, (_, at) => `${(at * 7919) % 50_000}.png`)
  const otherWork = vi.fn()
  setImmediate(otherWork)
  const sorted = await sortPaced(names, compare)
  expect(otherWork).toHaveBeenCalled()
  expect(sorted).toEqual(names.toSorted(compare))
})
