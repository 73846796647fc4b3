import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '../clock.ts'
import { createPrepareUpdate } from './prepare-update.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'update-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  vi.useFakeTimers({ now: 1000 })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.each([
  { name: 'quick or failing work', work: () => Promise.reject(new Error('сломано')), takes: 0 },
  { name: 'work without an end', work: () => new Promise(() => {}), takes: 7500 },
])('an update waits $takes ms for $name', async ({ work, takes }) => {
  const chats: string[] = []
  const prepare = createPrepareUpdate({
    turns: { freeze: () => 2 },
    workingChats: () => chats,
    flushCookies: work,
    saveMirrors: work,
    flushState: work,
    flushLinks: work,
    clock: systemClock,
  })
  const run = async () => {
    const answer = prepare().then((counts) => ({ ...counts, at: Date.now() }))
    await vi.advanceTimersByTimeAsync(10_000)
    return answer
  }
  const file = join(folder, 'resume-chats.json')
  expect(await run()).toEqual({ panes: 2, chats: 0, at: 1000 + takes })
  expect(existsSync(file)).toBe(false)
  chats.push('c1', '', 'c1')
  expect(await run()).toMatchObject({ chats: 1 })
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ at: 11_000, chats: ['c1'] })
})
