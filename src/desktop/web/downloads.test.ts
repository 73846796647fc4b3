import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Download } from '../web-types.ts'
import { watchDownloads } from './downloads.ts'

/** A download that is to go to `path`, and has come when `arrive` is called. */
async function beginDownload(folder: string, path: string) {
  const heard = new Map<string, (event: object) => void>()
  const devtools = {
    on: (name: string, listener: () => void) => void heard.set(name, listener),
    send: async () => ({}),
  }
  let done: Download['done'] | undefined
  const download = (given: Download) => {
    done = given.done
    return path
  }
  watchDownloads(devtools as never, folder, () => ({ handlers: { download }, isAsked: () => true }))
  heard.get('Browser.downloadWillBegin')!({ guid: 'g', frameId: 'f', url: '', suggestedFilename: 'r.pdf' })
  await nextTurn()
  return function arrive() {
    writeFileSync(join(folder, 'g'), 'new')
    heard.get('Browser.downloadProgress')!({ guid: 'g', state: 'completed' })
    return done
  }
}

test('a file that has come to the chosen place meanwhile stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  const arrive = await beginDownload(folder, join(folder, 'r.pdf'))
  writeFileSync(join(folder, 'r.pdf'), 'old')
  expect(await arrive()).toEqual({ path: join(folder, 'r (1).pdf') })
  expect(readFileSync(join(folder, 'r.pdf'), 'utf8')).toBe('old')
})

test('a file that cannot be put into the chosen place is in the downloads, beside those of its name', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  onTestFinished(() => void vi.unstubAllEnvs())
  const downloads = join(folder, 'Downloads')
  mkdirSync(downloads)
  writeFileSync(join(downloads, 'r.pdf'), 'old')
  // No folder can be made in the place of a file.
  writeFileSync(join(folder, 'drive'), '')
  const arrive = await beginDownload(folder, join(folder, 'drive', 'r.pdf'))
  expect(await arrive()).toEqual({ path: join(downloads, 'r (1).pdf') })
  expect(readFileSync(join(downloads, 'r (1).pdf'), 'utf8')).toBe('new')
  expect(existsSync(join(folder, 'g'))).toBe(false)
})
