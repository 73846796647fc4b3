import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { retry, retrySync } from './file-retry.ts'
import {
  copyFileAtomic,
  readJsonSync,
  readWithBackup,
  readWithBackupSync,
  sweepAtomicTemps,
  writeJsonAtomic,
  writeJsonAtomicSync,
} from './json-file.ts'

let folder: string
let path: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'json-file-'))
  path = join(folder, 'deep', 'state.json')
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await rm(folder, { recursive: true, force: true })
})

describe.each([
  ['async', writeJsonAtomic],
  ['sync', writeJsonAtomicSync],
])('%s writing', (_, write) => {
  test('keeps the previous good version, never a damaged one', async () => {
    await write(path, { turn: 1 })
    expect(readdirSync(join(folder, 'deep'))).toEqual(['state.json'])
    await write(path, { turn: 2 })
    expect(readFileSync(path, 'utf8')).toBe('{\n  "turn": 2\n}')
    expect(readJsonSync(`${path}.bak`)).toEqual({ turn: 1 })

    writeFileSync(path, '{"turn":')
    await write(path, { turn: 3 }, { pretty: false })
    expect(readFileSync(path, 'utf8')).toBe('{"turn":3}')
    expect(readJsonSync(`${path}.bak`)).toEqual({ turn: 1 })

    await write(path, { turn: 4 }, { backup: false })
    expect(readJsonSync(`${path}.bak`)).toEqual({ turn: 1 })
  })

  test('follows a link to a file that is not there yet from where its folder really is', async () => {
    const [there, another] = ['dotfiles/new.json', 'new.json'].map((name) => join(folder, name)) as [string, string]
    mkdirSync(join(folder, 'dotfiles/claude'), { recursive: true })
    symlinkSync('dotfiles/claude', join(folder, 'linked'))
    symlinkSync('../new.json', join(folder, 'linked/settings.json'))
    writeFileSync(another, 'mine')
    await write(join(folder, 'linked/settings.json'), { a: 1 })
    expect([readJsonSync(there), readFileSync(another, 'utf8')]).toEqual([{ a: 1 }, 'mine'])
  })

  test('keeps an owner-only file closed, its copy too, and follows a link', async () => {
    await write(path, { token: 'a' })
    await write(path, { token: 'b' })
    chmodSync(path, 0o600)
    const link = join(folder, 'link.json')
    symlinkSync(path, link)
    await write(link, { token: 'c' })
    expect(readJsonSync(path)).toEqual({ token: 'c' })
    expect(readJsonSync(`${link}.bak`)).toEqual({ token: 'b' })
    await write(path, { token: 'd' })
    for (const file of [path, `${path}.bak`, `${link}.bak`]) expect(statSync(file).mode & 0o777).toBe(0o600)
  })

  test('a new file may be closed from its first byte on', async () => {
    await write(path, {}, { mode: 0o600 })
    expect(statSync(path).mode & 0o777).toBe(0o600)
  })

  test('a value without a JSON form and a failed rename leave nothing behind', async () => {
    await expect((async () => write(path, undefined))()).rejects.toThrow()
    mkdirSync(path, { recursive: true })
    await expect((async () => write(path, { turn: 1 }))()).rejects.toThrow()
    expect(readdirSync(join(folder, 'deep'))).toEqual(['state.json'])
  })
})

describe('reading', () => {
  const cases = [
    ['both good', '{"a":1}', '{"a":2}', { value: { a: 1 }, blocked: false }],
    ['cut short', '{"a":', '{"a":2}', { value: { a: 2 }, blocked: false }],
    ['a scalar', '42', '{"a":2}', { value: { a: 2 }, blocked: false }],
    ['a byte-order mark', '\uFEFF{"a":1}', '{"a":2}', { value: { a: 2 }, blocked: false }],
    ['rejected by its owner', '{"bad":1}', '{"a":2}', { value: { a: 2 }, blocked: false }],
    ['missing', null, '{"a":2}', { value: { a: 2 }, blocked: false }],
    ['both damaged', '', 'null', { value: null, blocked: false }],
  ] as const
  const normalize = (value: unknown) => {
    if ((value as { bad?: number }).bad) throw new Error('wrong shape')
    return value
  }

  test.each(cases)('%s', async (_, main, backup, expected) => {
    mkdirSync(join(folder, 'deep'))
    if (main !== null) writeFileSync(path, main)
    writeFileSync(`${path}.bak`, backup)
    expect(await readWithBackup(path, normalize)).toEqual(expected)
    expect(readWithBackupSync(path, normalize)).toEqual(expected)
  })

  test('a file that is there but cannot be read blocks, whatever its copy gives', async () => {
    mkdirSync(path, { recursive: true })
    writeFileSync(`${path}.bak`, '{"a":2}')
    expect(await readWithBackup(path)).toEqual({ value: { a: 2 }, blocked: true })
  })
})

test('busy files are tried again as long as the waits last, other errors not at all', async () => {
  const failing = (times: number, code: string) => {
    let calls = 0
    return vi.fn(() => {
      if (calls++ < times) throw Object.assign(new Error(code), { code })
      return 'read'
    })
  }
  const rule = { codes: ['EBUSY'], waitsMs: [1, 2, 3] }
  expect(await retry(rule, async () => failing(0, '')())).toBe('read')
  for (const run of [
    (action: () => string) => retry(rule, async () => action()),
    async (action: () => string) => retrySync(rule, action),
  ]) {
    expect(await run(failing(3, 'EBUSY'))).toBe('read')
    const tooLong = failing(4, 'EBUSY')
    await expect(run(tooLong)).rejects.toThrow('EBUSY')
    expect(tooLong).toHaveBeenCalledTimes(4)
    const other = failing(1, 'EIO')
    await expect(run(other)).rejects.toThrow('EIO')
    expect(other).toHaveBeenCalledTimes(1)
  }
})

test('a failure names the file that the user knows, and the one to be copied only where that is missing', async () => {
  writeFileSync(join(folder, 'there'), '')
  mkdirSync(join(path, 'sub'), { recursive: true })
  const nowhere = join(folder, 'nowhere', 'b')
  const copy = (name: string, to: string) => copyFileAtomic(join(folder, name), to)
  await expect(copy('there', nowhere)).rejects.toMatchObject({ code: 'ENOENT', path: nowhere })
  await expect(copy('gone', join(folder, 'b'))).rejects.toMatchObject({ code: 'ENOENT', path: join(folder, 'gone') })
  for (const write of [writeJsonAtomic, writeJsonAtomicSync]) {
    await expect((async () => write(path, {}))()).rejects.toMatchObject({ syscall: 'rename', path })
  }
})

test('the sweep takes only old temporary files of its own file', async () => {
  await writeJsonAtomic(path, {})
  const dir = join(folder, 'deep')
  const old = ['state.json.1234.1f.tmp', 'state.json.bak.1234.2.tmp', 'state.json.tmp', 'other.json.1234.1.tmp']
  for (const name of [...old, 'state.json.1234.2.tmp']) writeFileSync(join(dir, name), '')
  for (const name of old) utimesSync(join(dir, name), 0, 0)
  expect(await sweepAtomicTemps(path)).toBe(2)
  expect(readdirSync(dir).sort()).toEqual([
    'other.json.1234.1.tmp',
    'state.json',
    'state.json.1234.2.tmp',
    'state.json.tmp',
  ])
  expect(await sweepAtomicTemps(join(folder, 'none', 'x.json'))).toBe(0)
})

const canMount = (() => {
  const probe = `mkdir -p "$0" && mount -t tmpfs -o size=64k tmpfs "$0" && umount "$0" && rmdir "$0"`
  return spawnSync('sh', ['-c', probe, join(tmpdir(), `mount-probe-${process.pid}`)]).status === 0
})()

test.skipIf(!canMount)('a full disk leaves the old file and its copy whole', async () => {
  spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=128k', 'tmpfs', folder])
  try {
    const file = join(folder, 'state.json')
    const state = (turn: number, size: number) => ({ turn, text: 'я'.repeat(size) })
    await writeJsonAtomic(file, state(1, 1000))
    await writeJsonAtomic(file, state(2, 15_000))
    for (const write of [writeJsonAtomic, writeJsonAtomicSync]) {
      await expect((async () => write(file, state(3, 60_000)))()).rejects.toThrow('ENOSPC')
      expect(JSON.parse(readFileSync(file, 'utf8')).turn).toBe(2)
      expect(JSON.parse(readFileSync(`${file}.bak`, 'utf8')).turn).toBeGreaterThan(0)
      expect(readdirSync(folder).sort()).toEqual(['state.json', 'state.json.bak'])
    }
  } finally {
    spawnSync('umount', [folder])
  }
})

test.each(['{"half', ''])('a damaged file is told once, not at every start: %j', async (text) => {
  await writeJsonAtomic(path, {})
  writeFileSync(path, text)
  const told = async () => {
    vi.resetModules()
    const { onDamagedFile, readWithBackup } = await import('./index.ts')
    const files: string[] = []
    onDamagedFile((file) => files.push(file.path))
    for (const _twice of [1, 2]) await readWithBackup(path)
    return files
  }
  expect(await told()).toEqual([path])
  expect(await told()).toEqual([])
  const names = readdirSync(dirname(path))
  for (const name of names) await readWithBackup(join(dirname(path), name))
  expect(readdirSync(dirname(path))).toEqual(names)
  writeFileSync(path, `${text} once more`)
  utimesSync(path, 1, 1)
  expect(await told()).toEqual([path])
})
