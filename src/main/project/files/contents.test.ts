import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { realpathDeepest } from '#main/base/path-guards'
import { folderWith } from '#main/base/path-guards/testing'
import { FS_READ_CAP, fsRead } from './read.ts'
import { fsWrite } from './write.ts'

vi.mock('#main/base/path-guards', { spy: true })

test.each<[string, string | Buffer, object]>([
  ['a byte-order mark', '\uFEFFа\r\n', { ok: true, text: '\uFEFFа\r\n', size: 7 }],
  ['an early zero byte', `${'a'.repeat(8191)}\0`, { ok: true, binary: true }],
  ['a late zero byte', `${'a'.repeat(8192)}\0`, { text: `${'a'.repeat(8192)}\0` }],
  [
    'another encoding',
    Buffer.from([0xcf, 0xf0, 0xe8]),
    { ok: false, mtime: 0, error: expect.stringContaining('UTF-8') },
  ],
  ['half a character at its end', Buffer.from([0x61, 0xd0]), { ok: false }],
])('reading a file with %s', async (_, content, answer) => {
  expect(await fsRead(folderWith({ a: content })('a'))).toMatchObject(answer)
})

test('a long file is cut before the character that the limit splits', async () => {
  const at = folderWith({ whole: 'я'.repeat(FS_READ_CAP / 2), long: `a${'я'.repeat(FS_READ_CAP / 2)}` })
  const facts = async (name: string) => {
    const read = await fsRead(at(name))
    return read.ok && [read.text?.length, read.text?.at(-1), read.truncated]
  }
  expect(await facts('whole')).toEqual([FS_READ_CAP / 2, 'я', undefined])
  expect(await facts('long')).toEqual([FS_READ_CAP / 2, 'я', true])
})

test('a text that was changed just now is read when its time can tell the next change', async () => {
  const at = folderWith({ a: 'half' })
  await fsRead(at('a'))
  expect(Date.now() - statSync(at('a')).mtimeMs).toBeGreaterThan(10)
})

test('of two files that take one place in the same moment, the later one is read', async () => {
  const at = folderWith({ a: 'old', b: 'new' })
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const name of ['a', 'b']) utimesSync(at(name), new Date(), new Date())
  const file = await open(at('a'))
  const stat = vi.spyOn(Object.getPrototypeOf(file) as FileHandle, 'stat')
  onTestFinished(() => stat.mockRestore())
  await file.close()
  stat.mockImplementationOnce(async () => {
    renameSync(at('b'), at('a'))
    return statSync(at('a'))
  })
  expect(await fsRead(at('a'))).toMatchObject({ text: 'new' })
})

test('pipes, devices and folders are neither waited for nor replaced', async () => {
  const at = folderWith()
  execFileSync('mkfifo', [at('pipe')])
  const refused = { ok: false, error: 'это не файл' }
  for (const path of [at('pipe'), at(), '/dev/zero']) expect(await fsRead(path)).toMatchObject(refused)
  for (const path of [at('pipe'), at()]) expect(await fsWrite(path, 'a')).toEqual(refused)
})

test('a link stays a link, and its target keeps its mode', async () => {
  const at = folderWith({ 'bin/run': 'old' })
  chmodSync(at('bin/run'), 0o4777)
  symlinkSync('bin/run', at('link'))
  symlinkSync('bin/new', at('dangling'))
  const written = await fsWrite(at('link'), 'new\r\n', (await fsRead(at('link'))).mtime)
  const { mode, mtimeMs } = statSync(at('bin/run'))
  expect([written, mode & 0o7777]).toEqual([{ ok: true, mtime: mtimeMs }, 0o4777])
  await fsWrite(at('dangling'), 'made')
  expect(['bin/run', 'bin/new'].map((name) => readFileSync(at(name), 'utf8'))).toEqual(['new\r\n', 'made'])
  expect(['link', 'dangling'].every((name) => lstatSync(at(name)).isSymbolicLink())).toBe(true)
})

test('a write-protected file is left alone, and the user reads why', async () => {
  const at = folderWith({ a: 'old' })
  chmodSync(at('a'), 0o444)
  expect(await fsWrite(at('a'), 'new')).toEqual({ ok: false, error: 'файл защищён от записи' })
  expect([readdirSync(at()), readFileSync(at('a'), 'utf8')]).toEqual([['a'], 'old'])
  expect(await fsRead(at('gone'))).toMatchObject({ ok: false, error: 'такого файла или папки нет' })
})

/** Another group that this user may give his files to. */
const otherGroup = process.getuid?.() === 0 ? 4321 : process.getgroups?.().find((gid) => gid !== process.getgid?.())

test.runIf(otherGroup)('a saved file still belongs to its group', async () => {
  const at = folderWith({ a: 'old' })
  chownSync(at('a'), process.getuid!(), otherGroup!)
  chmodSync(at('a'), 0o2664)
  await fsWrite(at('a'), 'new')
  const { gid, mode } = statSync(at('a'))
  expect([gid, mode & 0o7777]).toEqual([otherGroup, 0o2664])
})

/** A file with a version that no write of the test can get by chance. */
function oldFile() {
  const at = folderWith({ a: 'old' })
  utimesSync(at('a'), 1000, 1000.0005)
  return { at, mtime: statSync(at('a')).mtimeMs, left: () => [readdirSync(at()), readFileSync(at('a'), 'utf8')] }
}

const CHANGED = { ok: false, conflict: true, error: 'файл изменён снаружи' }

test('of two saves from one reading the first wins, under whichever name', async () => {
  const { at, mtime, left } = oldFile()
  const link = folderWith()('link')
  symlinkSync(at('a'), link)
  expect(await fsWrite(at('a'), 'rounded', Math.floor(mtime))).toEqual(CHANGED)
  const saves = await Promise.all([fsWrite(link, 'first', mtime), fsWrite(at('a'), 'second', mtime)])
  expect(saves).toMatchObject([{ ok: true }, CHANGED])
  expect(left()).toEqual([['a'], 'first'])
})

test('a file is saved while the disk with another one keeps silent', async () => {
  const at = folderWith()
  vi.mocked(realpathDeepest).mockReturnValueOnce(new Promise(() => {}))
  void fsWrite(at('away'), 'text')
  expect(await fsWrite(at('a'), 'text')).toMatchObject({ ok: true })
})

test('a deleted file is a conflict, and is made again only without a version', async () => {
  const path = folderWith()('gone/a')
  expect(await fsWrite(path, 'mine', 1)).toEqual({ ok: false, conflict: true, error: 'файл удалён снаружи' })
  expect(await fsWrite(path, 'mine')).toMatchObject({ ok: true })
})

/** Lets something happen in place of flushing the new text. */
async function whileWriting(path: string, happen: () => void) {
  const file = await open(path)
  await file.close()
  const flush = vi.spyOn(Object.getPrototypeOf(file) as FileHandle, 'sync').mockImplementation(async () => happen())
  onTestFinished(() => flush.mockRestore())
}

test('what an agent writes during a save is not lost', async () => {
  const { at, mtime, left } = oldFile()
  await whileWriting(at('a'), () => writeFileSync(at('a'), 'agent'))
  expect(await fsWrite(at('a'), 'mine', mtime)).toEqual(CHANGED)
  expect(left()).toEqual([['a'], 'agent'])
})

test('a full disk leaves the old file whole', async () => {
  const { at, mtime, left } = oldFile()
  await whileWriting(at('a'), () => {
    throw new Error('ENOSPC')
  })
  expect(await fsWrite(at('a'), 'mine', mtime)).toEqual({ ok: false, error: 'ENOSPC' })
  expect(left()).toEqual([['a'], 'old'])
})
