import { rename } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { pretendWindows } from '../../../tests/as-windows.ts'
import { moveNew } from './file-retry.ts'

vi.mock('node:fs/promises', { spy: true })
vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn() }))

test('a new folder gets its place once the virus scanner of Windows is through with it', async () => {
  let waited = 0
  vi.mocked(sleep).mockImplementation(async (ms = 0) => {
    waited += ms
  })
  vi.mocked(rename).mockImplementation(async () => {
    if (waited < 3000) throw Object.assign(new Error('held'), { code: 'EPERM' })
  })
  // Elsewhere it means that the user may not write there, and he is told soon.
  await expect(moveNew('new', 'place')).rejects.toThrow('held')
  expect(waited).toBeLessThan(1000)
  pretendWindows()
  await moveNew('new', 'place')
  expect(waited).toBeGreaterThanOrEqual(3000)
})
