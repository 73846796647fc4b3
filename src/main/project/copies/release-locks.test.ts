import { rename } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { ReleaseLocks } from './release-locks.ts'

vi.mock('node:fs/promises', { spy: true })

test('on a full disk a turn stands and can be given back, and once there is room the next one has it', async () => {
  testRepo()
  const locks = new ReleaseLocks(() => true)
  for (const pane of ['a', 'b']) await locks.acquire('repo', pane, 0)
  vi.mocked(rename).mockRejectedValue(new Error('ENOSPC'))
  await locks.touch('repo', 'a')
  await expect(locks.acquire('repo', 'b', 0)).rejects.toThrow('ENOSPC')
  expect(await locks.release('repo', 'a')).toBe(true)
  await expect(locks.acquire('repo', 'b', 0)).rejects.toThrow('ENOSPC')
  vi.mocked(rename).mockReset()
  expect(await locks.acquire('repo', 'b', 0)).toBeUndefined()
  expect(await locks.acquire('repo', 'a', 0)).toMatchObject({ position: 1, holder: 'b' })
})
