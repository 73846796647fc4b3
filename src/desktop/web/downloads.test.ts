import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { Download } from '../web-types.ts'
import { watchDownloads } from './downloads.ts'

test('a file that has come to the chosen place meanwhile stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'downloads-'))
  const heard = new Map<string, (event: object) => void>()
  const devtools = {
    on: (name: string, listener: () => void) => void heard.set(name, listener),
    send: async () => ({}),
  }
  let done: Download['done'] | undefined
  const download = (given: Download) => {
    done = given.done
    return join(folder, 'r.pdf')
  }
  watchDownloads(devtools as never, folder, () => ({ handlers: { download }, isAsked: () => true }))
  heard.get('Browser.downloadWillBegin')!({ guid: 'g', frameId: 'f', url: '', suggestedFilename: 'r.pdf' })
  await nextTurn()
  writeFileSync(join(folder, 'g'), 'new')
  writeFileSync(join(folder, 'r.pdf'), 'old')
  heard.get('Browser.downloadProgress')!({ guid: 'g', state: 'completed' })
  expect(await done).toEqual({ path: join(folder, 'r (1).pdf') })
  expect(readFileSync(join(folder, 'r.pdf'), 'utf8')).toBe('old')
})
