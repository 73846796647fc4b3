import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { freeDataFolder, noteBrowser } from './profile.ts'

it('a browser that does not leave its folder is ended, and so are its helpers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const browser = spawn('sh', ['-c', 'sleep 60 & echo started; wait'], { detached: true })
  await once(browser.stdout, 'data')
  noteBrowser(folder, browser.pid!)
  // Its output stays open as long as the helper has it.
  const closed = once(browser, 'close')
  await freeDataFolder(folder)
  expect(await closed).toEqual([null, 'SIGKILL'])
})
