import { fsyncSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { turnFile } from './turn-file.ts'
import { TurnResume } from './turn-resume.ts'

vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>()
  return { ...fs, fsyncSync: vi.fn(fs.fsyncSync) }
})

const MINUTE = 60_000
const HOUR = 60 * MINUTE

let folder: string
let now: number
const onOffer = vi.fn()
const path = () => join(folder, 'resume-turns.json')
const saved = () => JSON.parse(readFileSync(path(), 'utf8'))
const start = () => new TurnResume({ store: turnFile(path()), clock: { now: () => now }, onOffer })

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'turns-'))
  now = 100 * HOUR
  onOffer.mockClear()
})
afterEach(() => removeFolder(folder))

test.each([
  { age: 30 * MINUTE, update: true, becomes: 'pending' },
  { age: 2 * HOUR, update: true, becomes: 'offered' },
  { age: 30 * MINUTE, update: false, becomes: 'offered' },
  { age: 4 * 24 * HOUR, update: true, becomes: 'dropped' },
  { age: -2 * MINUTE, update: true, becomes: 'dropped' },
  { age: MINUTE, update: true, agent: 'gemini', becomes: 'dropped' },
])(
  'a turn of $agent last seen $age ms ago (update: $update) is $becomes',
  ({ age, update, agent = 'claude', becomes }) => {
    writeFileSync(path(), JSON.stringify({ v: 1, panes: { p: { agent, seenAt: now - age } }, offer: {}, update }))
    const turns = start()
    expect(turns.load()).toEqual(becomes === 'pending' ? ['p'] : [])
    expect(turns.offers()).toEqual(becomes === 'offered' ? [{ paneId: 'p', agent, at: now - age }] : [])
    expect(readdirSync(folder)).toEqual(becomes === 'dropped' ? [] : ['resume-turns.json'])
  },
)

test('a turn whose program outlived the application is offered to no one, and again once it is cut off', () => {
  const entry = { agent: 'claude', seenAt: now }
  writeFileSync(path(), JSON.stringify({ v: 1, panes: { now: entry }, offer: { before: entry } }))
  const turns = start()
  turns.load()
  expect(['now', 'before', 'other'].map((id) => turns.outlived(id))).toEqual([true, false, false])
  expect(turns.offers()).toEqual([])

  const next = start()
  next.load()
  expect(next.offers().map(({ paneId }) => paneId)).toEqual(['now'])
})

test('a quit leaves what works as offers, an update lets it go on', () => {
  const turns = start()
  turns.status('a', 'working', 'claude')
  turns.status('b', 'working', 'codex')
  turns.status('b', 'idle', 'codex')
  turns.close()
  turns.exited('a')
  const next = start()
  expect(next.load()).toEqual([])
  expect(next.offers().map(({ paneId }) => paneId)).toEqual(['a'])

  next.status('a', 'working', 'claude')
  expect(onOffer).toHaveBeenCalledOnce()
  expect(next.freeze()).toBe(1)
  now += MINUTE
  next.status('a', 'idle', 'claude')
  next.close()
  expect(saved()).toMatchObject({ update: true, panes: { a: { agent: 'claude', seenAt: now - MINUTE } } })
  expect(start().load()).toEqual(['a'])
})

test('a turn that came to its own end before the update ended the programs does not go on, unless it got more to do', () => {
  const turns = start()
  for (const paneId of ['killed', 'stopped', 'again']) turns.status(paneId, 'working', 'claude')
  turns.freeze()
  turns.status('killed', 'idle', 'claude')
  for (const paneId of ['stopped', 'again']) {
    turns.status(paneId, 'idle', 'claude')
    turns.ended(paneId)
  }
  expect(start().load()).toEqual(['killed'])
  turns.status('again', 'working', 'claude')
  turns.close()
  expect(start().load()).toEqual(['killed', 'again'])
})

test('a turn that ended while an update was tried does not go on after a later crash', () => {
  const turns = start()
  turns.status('a', 'working', 'claude')
  turns.freeze()
  turns.status('a', 'idle', 'claude')
  now += 3 * MINUTE
  turns.heartbeat()
  expect(start().load()).toEqual([])
})

test('accepting one offer drops the others, and the turn goes on once, with the same agent', () => {
  const entry = { agent: 'claude', seenAt: now - MINUTE }
  writeFileSync(path(), JSON.stringify({ v: 1, panes: {}, offer: { a: entry, b: entry, c: entry } }))
  const turns = start()
  turns.load()
  expect(turns.accept(['b', 'unknown'])).toEqual(['b'])
  expect(turns.offers()).toEqual([])
  expect(onOffer).toHaveBeenCalledOnce()
  expect([turns.isPending('b', 'codex'), turns.isPending('b', 'claude')]).toEqual([false, true])
  turns.settle('b')
  expect(turns.isPending('b', 'claude')).toBe(false)
  expect(readdirSync(folder)).toEqual([])
})

test('a turn that the next program has not taken up when the application quits is offered after that', () => {
  const turns = start()
  turns.status('a', 'working', 'claude')
  turns.interrupted('a')
  expect(turns.isPending('a', 'claude')).toBe(true)
  turns.status('a', 'idle', 'claude')
  turns.close()
  const next = start()
  next.load()
  expect(next.offers().map(({ paneId }) => paneId)).toEqual(['a'])
})

test('no key waits for the disk when a turn begins', () => {
  start().status('p', 'working', 'claude')
  expect(saved().panes).toHaveProperty('p')
  expect(fsyncSync).not.toHaveBeenCalled()
})
