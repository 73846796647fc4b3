import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { moveToTrash } from './trash.ts'

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'trash-'))
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('two files of one name both stay in the trash, with the way back', async () => {
  const file = join(folder, 'план №1.md')
  for (const text of ['first', 'second']) {
    writeFileSync(file, text)
    await moveToTrash(file)
  }
  const trash = join(folder, 'data', 'Trash')
  expect(readdirSync(join(trash, 'files')).map((name) => readFileSync(join(trash, 'files', name), 'utf8'))).toEqual([
    'first',
    'second',
  ])
  expect(readFileSync(join(trash, 'info', 'план №1.md.2.trashinfo'), 'utf8')).toContain(`Path=${encodeURI(file)}\n`)
})

test('what does not exist cannot be moved', async () => {
  await expect(moveToTrash(join(folder, 'nothing'))).rejects.toThrow('ENOENT')
})
