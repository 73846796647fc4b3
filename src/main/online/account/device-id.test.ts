import { readFile } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { deviceId } from './device-id.ts'

vi.mock('node:fs/promises', { spy: true })

test('a computer that did not tell its id is asked again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.mocked(readFile).mockRejectedValue(new Error('busy'))
  expect(await deviceId()).toBe('unknown')
  vi.mocked(readFile).mockResolvedValue('id\n')
  expect(await deviceId()).toMatch(/^[\da-f]{64}$/)
})
