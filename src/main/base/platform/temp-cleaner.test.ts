import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { tidyPromptPictures } from './prompt-pictures.ts'
import { cleanOldFiles, defaultRules, startTempCleaner } from './temp-cleaner.ts'

const MIB = 1024 * 1024
let temp: string

beforeEach(() => {
  temp = mkdtempSync(join(tmpdir(), 'sweep-'))
  for (const dir of ['yeltocode-paste', 'yelto-shot', 'yelto-browser']) mkdirSync(join(temp, dir))
})

function put(name: string, hoursOld: number, bytes = 1) {
  const path = join(temp, name)
  writeFileSync(path, '')
  truncateSync(path, bytes) // sparse: large files cost nothing
  const time = Date.now() / 1000 - hoursOld * 3600
  utimesSync(path, time, time)
}

test('only old files of our own names go, and the oldest beyond the cap', async () => {
  put('yeltocode-paste/img-1.png', 25)
  put('yeltocode-paste/img-2.png', 23, 200 * MIB)
  put('yeltocode-paste/img-3.png', 2, 200 * MIB)
  put('yeltocode-paste/img-4.png', 1, 200 * MIB)
  put('yeltocode-paste/notes.png', 99)
  mkdirSync(join(temp, 'yeltocode-paste/img-folder'))
  put('yelto-shot/ocr-1.png', 0.3)
  put('yelto-shot/ocr-2.png', 0.2)
  put('yelto-shot/shot-1.json', 99)
  put('yelto-browser/shot-1.png', 3)
  put('yelto-browser/snapshot-1.png', 3)

  const deleted = await Promise.all(defaultRules(temp).map(cleanOldFiles))
  expect(deleted.filter(Boolean)).toEqual([2, 1, 1])
  expect(readdirSync(join(temp, 'yeltocode-paste')).sort()).toEqual([
    'img-3.png',
    'img-4.png',
    'img-folder',
    'notes.png',
  ])
  expect(readdirSync(join(temp, 'yelto-shot')).sort()).toEqual(['ocr-2.png', 'shot-1.json'])
  expect(readdirSync(join(temp, 'yelto-browser'))).toEqual(['snapshot-1.png'])
})

test('a link in the place of a folder, or no folder, deletes nothing', async () => {
  put('yeltocode-paste/img-1.png', 99)
  symlinkSync(join(temp, 'yeltocode-paste'), join(temp, 'link'))
  expect(await cleanOldFiles({ dir: join(temp, 'link'), maxAgeMs: 0 })).toBe(0)
  expect(await cleanOldFiles({ dir: join(temp, 'missing'), maxAgeMs: 0 })).toBe(0)
  expect(existsSync(join(temp, 'yeltocode-paste/img-1.png'))).toBe(true)
})

test('the sweeper starts once, takes over from a closed profile, and leaves the pictures of drafts', async () => {
  vi.stubEnv('YELTO_DATA_DIR', temp)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })
  for (const folder of ['profiles/first', 'instances/first']) mkdirSync(join(temp, folder), { recursive: true })
  const openedFirst = join(temp, 'instances/first/instance.json')
  writeFileSync(openedFirst, JSON.stringify({ pid: process.pid, startedAt: 1 }))
  for (const name of ['img-1.png', 'img-2.png']) put(`yeltocode-paste/${name}`, 99)
  const begun = vi.fn(async () => JSON.stringify({ paths: ['/tmp/yeltocode-paste/img-2.png'] }))
  startTempCleaner(temp, begun)
  startTempCleaner(temp, begun)
  expect([vi.getTimerCount(), begun.mock.calls]).toEqual([1, []])
  rmSync(openedFirst)
  vi.advanceTimersToNextTimer()
  await vi.waitFor(() => expect(readdirSync(join(temp, 'yeltocode-paste'))).toEqual(['img-2.png']))
})

test('a picture that a prompt names outlasts a weekly limit, and that of a begun prompt any time', async () => {
  vi.stubEnv('YELTO_DATA_DIR', temp)
  onTestFinished(() => void vi.unstubAllEnvs())
  mkdirSync(join(temp, 'pasted'))
  for (const [name, days] of Object.entries({ 'img-1.png': 9, 'img-2.png': 9, 'img-3.png': 7 })) {
    put(`pasted/${name}`, days * 24)
  }
  await tidyPromptPictures(JSON.stringify({ paths: [join(temp, 'pasted/img-2.png')] }))
  expect(readdirSync(join(temp, 'pasted')).sort()).toEqual(['img-2.png', 'img-3.png'])
})
