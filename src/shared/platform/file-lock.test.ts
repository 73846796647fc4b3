import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { clearStaleLock, withFileLock } from './file-lock.ts'

vi.mock('node:fs/promises', { spy: true })

const NOBODY = '999999999'

let folder: string
let path: string
let lock: string

function writeOld(file: string, seconds: number) {
  writeFileSync(file, NOBODY)
  const longAgo = Date.now() / 1000 - seconds
  utimesSync(file, longAgo, longAgo)
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'file-lock-'))
  path = join(folder, 'list.json')
  lock = `${path}.lock`
  writeOld(lock, 10)
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('those who find the lock of a dead process still take turns', async () => {
  let running = 0
  const job = async () => {
    running++
    await wait(1)
    return running--
  }
  const found = await Promise.all(Array.from({ length: 8 }, () => withFileLock(path, job)))
  expect(found).toEqual(Array(8).fill(1))
  expect(readdirSync(folder)).toEqual([])
})

test('a lock that another process has taken over meanwhile stays its own', async () => {
  const isCleared = await clearStaleLock(lock, ({ text }) => {
    rmSync(lock)
    writeFileSync(lock, String(process.pid))
    return text === NOBODY
  })
  expect(isCleared).toBe(false)
  expect(readFileSync(lock, 'utf8')).toBe(String(process.pid))
  expect(readdirSync(folder)).toEqual(['list.json.lock'])
})

test('a lock that cannot be taken away, as on a disk that is only read by now, is told instead of waited for', async () => {
  vi.mocked(rm).mockRejectedValueOnce(Object.assign(new Error('EROFS'), { code: 'EROFS' }))
  await expect(withFileLock(path, async () => 'done')).rejects.toThrow('EROFS')
  expect(await withFileLock(path, async () => 'done')).toBe('done')
})

test('a lock that Windows has not quite removed yet is waited for', async () => {
  vi.mocked(open).mockRejectedValueOnce(Object.assign(new Error('EPERM'), { code: 'EPERM' }))
  expect(await withFileLock(path, async () => 'done')).toBe('done')
})

test('only one at a time takes a lock away, and one that was killed meanwhile holds up nobody', async () => {
  writeFileSync(`${lock}.clear`, String(process.pid))
  expect(await clearStaleLock(lock, () => true)).toBe(false)
  expect(readFileSync(lock, 'utf8')).toBe(NOBODY)
  writeOld(`${lock}.clear`, 60)
  expect(await withFileLock(path, async () => 'done')).toBe('done')
  expect(readdirSync(folder)).toEqual([])
})
