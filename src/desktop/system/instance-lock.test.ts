import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pretendWindows } from '../../../tests/as-windows.ts'
import { whileReadOnly } from '../../../tests/read-only.ts'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { isFolderHeld, takeInstanceLock } from './instance-lock.ts'

const links = vi.hoisted(() => ({ refused: false }))
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  const linkSync: typeof fs.linkSync = (...paths) => {
    if (links.refused) throw Object.assign(new Error('Operation not permitted'), { code: 'EPERM' })
    fs.linkSync(...paths)
  }
  return { ...fs, linkSync }
})

let folder = ''
beforeEach(() => {
  links.refused = false
  folder = mkdtempSync(join(tmpdir(), 'lock-'))
})
afterEach(() => removeFolder(folder))

test('the first one holds the lock and hears the command line of the second', async () => {
  const heard = vi.fn()
  const lock = takeInstanceLock(folder, heard)
  expect(lock).toBeDefined()
  expect(takeInstanceLock(folder, () => {})).toBeUndefined()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(process.argv))

  lock?.release()
  const next = takeInstanceLock(folder, () => {})
  expect(next).toBeDefined()
  next?.release()
})

test('a drive without links holds a lock too', () => {
  links.refused = true
  const lock = takeInstanceLock(folder, () => {})
  expect(lock).toBeDefined()
  expect(takeInstanceLock(folder, () => {})).toBeUndefined()
  lock?.release()
})

test.each([
  ['ended', (pid: number) => ({ pid, startedAt: '1', socket: join(folder, 'gone', 'lock') })],
  ['gave its number to another', () => ({ pid: process.pid, startedAt: '1', socket: join(folder, 'gone', 'lock') })],
])('a holder that %s loses the lock at once', async (_, holderOf) => {
  const child = spawn(process.execPath, ['-e', ''])
  await new Promise((done) => child.on('exit', done))
  writeFileSync(join(folder, 'instance.lock'), JSON.stringify(holderOf(child.pid!)))
  const lock = takeInstanceLock(folder, () => {})
  expect(lock).toBeDefined()
  expect(JSON.parse(readFileSync(join(folder, 'instance.lock'), 'utf8')).pid).toBe(process.pid)
  lock?.release()
})

test('on Windows a lock ends with the pipe of its holder, whose number another program may have by now', () => {
  pretendWindows()
  const socket = join(folder, 'pipe')
  writeFileSync(join(folder, 'instance.lock'), JSON.stringify({ pid: process.pid, startedAt: '', socket }))
  expect(isFolderHeld(folder)).toBe(false)
  writeFileSync(socket, '')
  expect(isFolderHeld(folder)).toBe(true)
})

test.each(['{"pid":', '[]', '{"pid":"1"}', '{"pid":1}'])('the damaged lock file %s is no lock', (text) => {
  writeFileSync(join(folder, 'instance.lock'), text)
  const lock = takeInstanceLock(folder, () => {})
  expect(lock).toBeDefined()
  lock?.release()
})

test('a folder that has become read-only does not keep the holder from leaving', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const lock = takeInstanceLock(folder, () => {})!
  chmodSync(join(folder, 'instance.lock'), 0o644)
  await whileReadOnly(folder, lock.release)
  expect(logged).toHaveBeenCalledWith('[instance]', expect.objectContaining({ code: 'EACCES' }))
  lock.release()
})
