import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { atomicJsonFile, type JsonStore } from './json-store.ts'

interface Note {
  text: string
}

let folder: string
let path: string
let store: JsonStore<Note>
const onDisk = (): string => JSON.parse(readFileSync(path, 'utf8')).text

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'json-store-'))
  path = join(folder, 'note.json')
  store = atomicJsonFile<Note>(path, { fallback: () => ({ text: '' }), debounceMs: 20 })
  vi.spyOn(console, 'error').mockReturnValue()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await rm(folder, { recursive: true, force: true })
})

test('a burst of saves is one write of the last value as it was then', async () => {
  expect(await store.load()).toEqual({ text: '' })
  const note = { text: 'a' }
  store.save(note)
  note.text = 'b'
  store.save(note)
  note.text = 'changed later'
  await vi.waitFor(() => expect(onDisk()).toBe('b'), 10_000)
  expect(readdirSync(folder)).toEqual(['note.json'])
})

test('a write overtakes what a save holds back; writes end in the order of their calls', async () => {
  store.save({ text: 'held back' })
  await Promise.all(['1', '2', '3'].map((text) => store.write({ text })))
  await store.flush()
  expect(onDisk()).toBe('3')
  expect(JSON.parse(readFileSync(`${path}.bak`, 'utf8')).text).toBe('2')
})

test('a failed flush keeps its value for the next one', async () => {
  mkdirSync(path)
  store.save({ text: 'kept' })
  await expect(store.flush()).rejects.toThrow()
  rmdirSync(path)
  await store.flush()
  expect(onDisk()).toBe('kept')
})

test('what the disk refuses is written once there is room', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  mkdirSync(path)
  await store.keep({ text: 'kept' })
  rmdirSync(path)
  await vi.advanceTimersByTimeAsync(10_000)
  await vi.waitFor(() => expect(onDisk()).toBe('kept'))
})

test('the failure of an older write does not put off what was saved since', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  mkdirSync(path)
  const refused = store.keep({ text: 'older' })
  store.save({ text: 'newer' })
  await refused
  rmdirSync(path)
  await vi.advanceTimersByTimeAsync(20)
  await vi.waitFor(() => expect(onDisk()).toBe('newer'))
})

test('a store that could not read its file refuses to write until it can', async () => {
  mkdirSync(path)
  await store.load()
  rmdirSync(path)
  await expect(store.write({ text: 'defaults' })).rejects.toThrow(
    `${path} не прочитан при загрузке (занят или нет доступа) — запись отменена, чтобы не затереть данные`,
  )
  store.save({ text: 'mine' })
  await expect(store.flush()).rejects.toThrow('запись отменена')
  expect(existsSync(path)).toBe(false)
  store.loadSync()
  await store.flush()
  expect(onDisk()).toBe('mine')
})
