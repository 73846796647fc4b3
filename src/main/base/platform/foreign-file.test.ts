import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { readForeignObject, readOptional, reviseForeignText } from './foreign-file.ts'

test.skipIf(process.platform === 'win32')('a pipe or a device in the place of a file holds nobody up', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreign-'))
  onTestFinished(() => removeFolder(folder))
  const at = (name: string) => join(folder, name)
  execFileSync('mkfifo', [at('pipe')])
  symlinkSync('/dev/zero', at('device'))
  writeFileSync(at('file'), 'text')
  const read = ['pipe', 'device', 'missing', 'file'].map((name) => readOptional(at(name)))
  expect(await Promise.all(read)).toEqual([undefined, undefined, undefined, 'text'])
})

test('a file that its program is just writing is read as it becomes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreign-'))
  onTestFinished(() => removeFolder(folder))
  const path = join(folder, 'file')
  writeFileSync(path, '{"servers":')
  setTimeout(() => writeFileSync(path, '{"servers":1}'), 10)
  expect(await readForeignObject(path)).toEqual({ servers: 1 })
})

test('what the other program writes while our change waits for the disk is kept', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreign-'))
  onTestFinished(() => removeFolder(folder))
  const path = join(folder, 'file')
  writeFileSync(path, 'old')
  const handle = await open(path)
  await handle.close()
  const sync = vi.spyOn(Object.getPrototypeOf(handle), 'sync')
  sync.mockImplementationOnce(async () => writeFileSync(path, 'old, theirs'))
  await reviseForeignText(path, (text) => `${text}, ours`)
  expect(readFileSync(path, 'utf8')).toBe('old, theirs, ours')
})

test('what a running Claude Code had read before our change and writes after it takes nothing back', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'foreign-'))
  onTestFinished(() => removeFolder(folder))
  const path = join(folder, '.claude.json')
  const lock = `${path}.lock`
  writeFileSync(path, 'old')
  mkdirSync(lock)
  const read = readFileSync(path, 'utf8')
  setTimeout(() => {
    writeFileSync(path, `${read}, theirs`)
    rmdirSync(lock)
  }, 100)
  const lockedMeanwhile: boolean[] = []
  await reviseForeignText(path, (text) => {
    lockedMeanwhile.push(existsSync(lock))
    return `${text}, ours`
  })
  expect(readFileSync(path, 'utf8')).toBe('old, theirs, ours')
  expect([lockedMeanwhile, existsSync(lock)]).toEqual([[true], false])

  // Left by one that was killed.
  mkdirSync(lock)
  utimesSync(lock, 0, 0)
  await reviseForeignText(path, () => 'new')
  expect([readFileSync(path, 'utf8'), existsSync(lock)]).toEqual(['new', false])
})
