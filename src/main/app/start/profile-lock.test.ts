import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { takeProfileLock } from './profile-lock.ts'

test('a start that looks for the windows’ data elsewhere finds the application which has the panes', async () => {
  const root = mkdtempSync(join(tmpdir(), 'lock-'))
  const start = (config: string, heard = vi.fn()) => takeProfileLock(join(root, config), join(root, 'instance'), heard)
  const heard = vi.fn()
  const first = start('menu', heard)
  expect(start('terminal')).toBeUndefined()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(process.argv))

  first?.release()
  const next = start('terminal')
  expect(next).toBeDefined()
  next?.release()
})
