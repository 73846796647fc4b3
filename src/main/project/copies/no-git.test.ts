import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { whyShared } from './creation.ts'

// In a file of its own: a git that was found once is remembered.
test('without git the reason is not the folder', async () => {
  vi.spyOn(platform, 'findExecutable').mockReturnValue(null)
  expect(await whyShared(tmpdir())).toBe('Git не установлен')
})
