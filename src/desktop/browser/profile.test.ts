import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { whileReadOnly } from '../../../tests/read-only.ts'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { freeDataFolder, noteBrowser, takeProfile } from './profile.ts'

const links = vi.hoisted(() => ({ refused: false }))
vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  const symlinkSync: typeof fs.symlinkSync = (...link) => {
    if (links.refused) throw Object.assign(new Error('Operation not permitted'), { code: 'EPERM' })
    fs.symlinkSync(...link)
  }
  return { ...fs, symlinkSync }
})

it('a browser that does not leave its folder is ended, and so are its helpers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => removeFolder(folder))
  const browser = spawn('sh', ['-c', 'sleep 60 & echo started; wait'], { detached: true })
  await once(browser.stdout, 'data')
  noteBrowser(folder, browser.pid!)
  // The browser's output stays open as long as the helper has it.
  const closed = once(browser, 'close')
  await freeDataFolder(folder, 100)
  expect(await closed).toEqual([null, 'SIGKILL'])
})

it('a browser that holds its folder by a file, as on Windows, is waited for', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => removeFolder(folder))
  // It can't be removed as a file, like one that is held.
  const held = join(folder, 'lockfile')
  mkdirSync(held)
  const freed = vi.fn()
  const free = freeDataFolder(folder).then(freed)
  await new Promise((done) => setImmediate(done))
  expect(freed).not.toHaveBeenCalled()
  rmdirSync(held)
  await free
})

it('a browser whose folder has become read-only gets a temporary one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => removeFolder(folder))
  expect((await takeProfile(folder)).dataFolder).toBe(folder)
  writeFileSync(join(folder, 'SingletonLock'), '')
  const spare = await whileReadOnly(folder, () => takeProfile(folder))
  expect(spare.dataFolder).not.toBe(folder)
  expect(existsSync(join(spare.dataFolder, 'Default/Preferences'))).toBe(true)
  spare.release()
  expect(existsSync(spare.dataFolder)).toBe(false)
})

it('a browser gets a temporary folder where its own lies on a drive without links', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  links.refused = true
  onTestFinished(() => {
    links.refused = false
    removeFolder(folder)
  })
  const spare = await takeProfile(folder)
  expect(spare.dataFolder).not.toBe(folder)
  spare.release()
})
