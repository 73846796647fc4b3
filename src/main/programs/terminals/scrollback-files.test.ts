import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { RESTORED_SEPARATOR, untagSnapshot } from '#shared/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import type { PtyBackend } from './backend.ts'
import { fileText } from './scrollback-files.ts'
import { createTestTerminals } from './testing.ts'

vi.mock('node:fs/promises', { spy: true })

let root: string
const history = (paneId = 't1') => readFileSync(join(root, 'scrollback', `${paneId}.ans`), 'utf8')
const count = (text: string, part: string) => text.split(part).length - 1

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'history-'))
  vi.stubEnv('YELTO_DATA_DIR', root)
})
afterEach(() => {
  vi.unstubAllEnvs()
  removeFolder(root)
})

/** One run of the application. */
function start(alive = false) {
  const backend = { has: () => alive, ack() {}, resetFlow() {}, resize() {} } as unknown as PtyBackend
  const terminals = createTestTerminals([], { historyFilters: [(text) => text.replaceAll('token', '•••••')] })
  terminals.takeBackend(backend)
  return terminals
}

const print = ({ emitPty }: ReturnType<typeof start>, data: string) => emitPty('pty:data', { paneId: 't1', data })

test('the history grows from run to run, and nothing in it is doubled', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `entry ${index}.`)
  let run = start()
  print(run, `${lines.join('\r\n')}\r\n$ `)
  await run.files.saveOnQuit(1200)
  expect(history()).toMatch(/^\x1b\]7787;size=120x30\x07/)

  for (const restarts of [1, 2]) {
    run = start()
    const loaded = await run.requests['scrollback:load']('t1')
    expect(loaded).toBe(history())
    await run.mirror.freshScreen('t1')
    print(run, `run ${restarts}$ `)
    await run.files.saveOnQuit(1200)
    const saved = history()
    for (const line of lines) expect(count(saved, line)).toBe(1)
    expect(count(saved, 'история прошлой сессии выше')).toBe(restarts)
    expect(saved.indexOf('entry 299.')).toBeLessThan(saved.indexOf('история'))
  }
})

test('looking at a pane that does not run changes nothing of its history', async () => {
  let run = start()
  print(run, 'text')
  await run.files.savePanes(['t1'])
  const saved = history()
  run = start()
  await run.requests['scrollback:load']('t1')
  await run.requests['scrollback:load']('t1')
  await run.files.savePeriodic()
  await run.files.savePanes(['t1'])
  await run.files.saveOnQuit(1200)
  expect(history()).toBe(saved)
})

test('a window finds what an ended program printed last, though no save came since', async () => {
  const run = start()
  print(run, 'last words')
  expect(await run.requests['scrollback:load']('t1')).toContain('last words')
})

test('what reaches a pane before its history was shown puts nothing in its place', async () => {
  let run = start()
  print(run, 'text')
  await run.files.savePanes(['t1'])
  const saved = history()
  run = start()
  run.requests['pty:resize']({ paneId: 't1', cols: 80, rows: 23 })
  run.notePane('t1', 'Лимит не снят')
  await run.files.savePeriodic()
  expect(await run.requests['scrollback:load']('t1')).toBe(saved)
  await run.files.saveOnQuit(1200)
  expect(history()).toBe(saved)
})

test('what the disk refused is shown all the same, and reaches it later', async () => {
  const run = start()
  vi.spyOn(console, 'error').mockReturnValue()
  print(run, 'first')
  await run.files.savePanes(['t1'])
  rmSync(join(root, 'scrollback'), { recursive: true })
  writeFileSync(join(root, 'scrollback'), 'in the way')
  print(run, ' and last words')
  for (const look of [1, 2]) {
    const loaded = await run.requests['scrollback:load']('t1')
    expect(loaded, `look ${look}`).toContain('first and last words')
    expect(loaded).not.toContain('история прошлой сессии')
  }
  rmSync(join(root, 'scrollback'))
  await run.files.savePeriodic()
  expect(history()).toContain('first and last words')
})

test.each(['EBUSY', 'EIO'])(
  'a history that cannot be read for a while (%s) is not lost with what comes next',
  async (code) => {
    let run = start()
    print(run, 'first day')
    await run.files.savePanes(['t1'])
    run = start()
    vi.spyOn(console, 'error').mockReturnValue()
    onTestFinished(() => void vi.mocked(readFile).mockReset())
    vi.mocked(readFile).mockRejectedValue(Object.assign(new Error(code), { code }))
    expect(await run.requests['scrollback:load']('t1')).toBe('')
    print(run, 'second day')
    await run.files.savePanes(['t1'])
    expect(history()).not.toContain('second day')
    vi.mocked(readFile).mockReset()
    for (const more of [', noon', ', evening']) {
      print(run, more)
      await run.files.savePanes(['t1'])
    }
    expect(history()).toMatch(
      /^\x1b\]7787;size=120x30\x07first day.*история прошлой сессии.*second day, noon, evening/s,
    )
    expect(count(history(), 'first day')).toBe(1)
    expect(await run.requests['scrollback:load']('t1')).toBe(history())
    await run.files.savePanes(['t1'])
    expect(count(history(), 'first day')).toBe(1)
  },
)

test('a history that can never be read again stays beside the new one, which is kept from the next quit on', async () => {
  let run = start()
  print(run, 'first day')
  await run.files.savePanes(['t1'])
  run = start()
  vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => void vi.mocked(readFile).mockReset())
  vi.mocked(readFile).mockRejectedValue(Object.assign(new Error('EIO'), { code: 'EIO' }))
  await run.requests['scrollback:load']('t1')
  print(run, 'second day')
  await run.files.saveOnQuit(5000)
  expect(history()).toContain('second day')
  const kept = readdirSync(join(root, 'scrollback')).find((name) => name !== 't1.ans')!
  expect(readFileSync(join(root, 'scrollback', kept), 'utf8')).toContain('first day')
})

test('the screen of a running program survives a late request for its history', async () => {
  const run = start(true)
  print(run, 'running')
  await run.requests['scrollback:load']('t1')
  await vi.waitFor(() => expect(run.mirror.screen('t1')).toContain('running'))
})

test('what the program of a deleted pane prints as it ends brings no history back', async () => {
  const run = start(true)
  print(run, 'text')
  await run.files.savePanes(['t1'])
  run.requests['scrollback:delete']('t1')
  print(run, 'last words')
  run.emitPty('pty:exit', { paneId: 't1', exitCode: 0 })
  await run.files.savePeriodic()
  expect(await run.requests['scrollback:load']('t1')).toBe('')
})

test('login tokens never reach the disk', async () => {
  const run = start()
  print(run, 'my token')
  await run.files.savePeriodic()
  expect(history()).toContain('my •••••')
})

test('a write that failed is made up for by the next save', async () => {
  const run = start()
  vi.spyOn(console, 'error').mockReturnValue()
  writeFileSync(join(root, 'scrollback'), 'in the way')
  print(run, 'text')
  await run.files.savePeriodic()
  rmSync(join(root, 'scrollback'))
  await run.files.saveOnQuit(1200)
  expect(history()).toContain('text')
  expect(readdirSync(join(root, 'scrollback'))).toEqual(['t1.ans'])
})

test.each(['../state', 'a/b', 'x'.repeat(65), ''])('the pane id %s has no file', async (paneId) => {
  const run = start()
  writeFileSync(join(root, 'state.ans'), 'other')
  expect(await run.requests['scrollback:load'](paneId)).toBe('')
  await run.files.write(paneId, { text: 'text', seq: 0 })
  run.requests['scrollback:delete'](paneId)
  expect(readFileSync(join(root, 'state.ans'), 'utf8')).toBe('other')
})

test('a background start continues from the saved history', async () => {
  mkdirSync(join(root, 'scrollback'))
  writeFileSync(join(root, 'scrollback', 't1.ans'), 'old')
  const run = start()
  // Of a wait for a limit that came to nothing, say.
  run.notePane('t1', 'Лимит не снят')
  await run.files.loadMirrorHistory('t1')
  expect(untagSnapshot((await run.mirror.snapshot('t1', () => 0))!.data).body).toContain('old')
  expect(run.mirror.screen('t1')).toContain(RESTORED_SEPARATOR.slice(6, 20).replace(/^.*?─/, '─'))
})

describe('a long history', () => {
  const cap = 8_000_000

  test.each([
    { name: 'begins at a line start', body: `${'a'.repeat(20)}\n${'b'.repeat(cap - 11)}`, kept: cap - 11 },
    { name: 'without line feeds stays whole', body: 'a'.repeat(cap + 10), kept: cap },
  ])('$name', ({ body, kept }) => {
    expect(fileText(`\x1b]7787;size=80x24\x07${body}`).length).toBe(kept + '\x1b]7787;size=80x24\x07'.length)
  })
})

test('old files of vanished panes go', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  mkdirSync(join(root, 'scrollback'))
  const daysAgo = { known: 30, young: 6, old: 8, 'known.ans.1.tmp': 8 }
  for (const [name, days] of Object.entries(daysAgo)) {
    const file = join(root, 'scrollback', name.endsWith('.tmp') ? name : `${name}.ans`)
    writeFileSync(file, '')
    const time = Date.now() / 1000 - days * 86_400
    utimesSync(file, time, time)
  }
  await start().files.sweepOrphans(async () => new Set(['known']))
  expect(readdirSync(join(root, 'scrollback')).sort()).toEqual(['known.ans', 'young.ans'])
})
