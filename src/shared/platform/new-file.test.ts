import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { writeIfMissing } from './new-file.ts'

test('a new file is there whole or not at all, and never replaces one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'new-file-'))
  onTestFinished(() => removeFolder(folder))
  const path = join(folder, 'a')
  const handle = await open(folder)
  await handle.close()
  vi.spyOn(Object.getPrototypeOf(handle), 'writeFile').mockImplementationOnce(async function (this: FileHandle) {
    await this.write('half')
    throw new Error('ENOSPC')
  })
  await expect(writeIfMissing(path, 'whole')).rejects.toThrow('ENOSPC')
  expect(existsSync(path)).toBe(false)
  expect([await writeIfMissing(path, 'whole'), await writeIfMissing(path, 'other')]).toEqual([true, false])
  expect(readFileSync(path, 'utf8')).toBe('whole')
})
