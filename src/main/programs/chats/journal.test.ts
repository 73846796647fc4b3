import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { appendFile, open } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ChatEvent } from '#shared/programs/chats'
import { ChatJournal, JOURNAL_ROTATE_BYTES } from './journal.ts'
import { createDataFolder } from './testing.ts'

vi.mock('node:fs/promises', { spy: true })

let dir: string
beforeEach(() => {
  dir = createDataFolder()
})

const turn = { chatId: 'c', turnId: 't', msgId: 'm', ts: 1 }
const said = (text: string): ChatEvent => ({ ...turn, type: 'text.final', text })
const line = (text: string) => `${JSON.stringify(said(text))}\n`
const numbered = (from: number, count: number) => Array.from({ length: count }, (_, index) => `${from + index}`)
const write = (name: string, texts: string[]) => writeFileSync(join(dir, name), texts.map(line).join(''))

async function read(journal: ChatJournal, limit?: number) {
  const { events, truncated } = await journal.read(limit)
  return { texts: events.map((event) => 'text' in event && event.text), truncated }
}

test('what was streamed is not kept once it has come whole, and a reader sees exactly what was appended before it asked', async () => {
  const journal = new ChatJournal(join(dir, 'new'))
  journal.append({ ...turn, type: 'thinking', text: 'хм', done: false })
  journal.append({ ...turn, type: 'thinking', text: 'хм', done: true, durationMs: 5 })
  journal.append({ ...turn, type: 'text.delta', text: 'а' })
  journal.append({ ...turn, type: 'tool.output', toolId: 'x', text: 'а' })
  journal.append(said('всё'))
  const tail = journal.read()
  journal.append(said('позже'))
  expect((await tail).events).toStrictEqual([{ ...turn, type: 'thinking', done: true, durationMs: 5 }, said('всё')])
  await journal.flush()
})

test('an answer that breaks off and begins anew stays before what came in between', async () => {
  const journal = new ChatJournal(dir)
  const piece = (msgId: string, text: string): ChatEvent => ({ ...turn, msgId, type: 'text.delta', text })
  const events = [
    piece('broken', 'Сей'),
    { ...turn, type: 'error', message: 'нет связи' } as const,
    piece('new', 'Сейчас'),
  ]
  for (const event of events) journal.append(event)
  expect((await journal.read()).events).toEqual(events)
})

test('a line that a crash cut costs no other', async () => {
  writeFileSync(join(dir, 'events.jsonl'), `${line('раз')}[1]\nмусор\n${line('два').slice(0, 30)}`)
  const journal = new ChatJournal(dir)
  journal.append(said('три'))
  expect(await read(journal)).toEqual({ texts: ['раз', 'три'], truncated: false })
})

test.each([
  ['of a newer version', { ...turn, type: 'picture', text: 'x' }, undefined],
  ['without its text', { ...turn, type: 'text.final' }, undefined],
  ['with a list that is none', { ...turn, type: 'turn.start', text: 'а', attachments: 7 }, { text: 'а' }],
  ['with odd entries', { ...turn, type: 'turn.start', text: 'а', attachments: [null] }, { text: 'а' }],
])('an event %s harms neither the others nor the view', async (_, event, left) => {
  writeFileSync(join(dir, 'events.jsonl'), `${line('раз')}${JSON.stringify(event)}\n${line('два')}`)
  const { events } = await new ChatJournal(dir).read()
  expect(events).toEqual([said('раз'), ...(left ? [{ ...turn, type: 'turn.start', ...left }] : []), said('два')])
})

test('the file is put aside by its size in bytes', async () => {
  const added = 'я'.repeat(100)
  const size = JOURNAL_ROTATE_BYTES - line(added).length - 10
  write('events.jsonl', ['x'.repeat(size - line('').length)])
  const journal = new ChatJournal(dir)
  journal.append(said(added))
  await journal.flush()
  expect(statSync(join(dir, 'events.1.jsonl')).size).toBe(size)
  expect(readFileSync(join(dir, 'events.jsonl'), 'utf8')).toBe(line(added))
})

test('a file that cannot be put aside loses nothing, also when the disk then refuses a line', async () => {
  const full = 'x'.repeat(JOURNAL_ROTATE_BYTES - line('').length)
  write('events.jsonl', [full])
  mkdirSync(join(dir, 'events.1.jsonl'))
  const journal = new ChatJournal(dir)
  journal.append(said('раз'))
  await journal.flush()
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.mocked(appendFile).mockRejectedValueOnce(new Error('ENOSPC'))
  journal.append(said('два'))
  await journal.flush()
  expect(failed).toHaveBeenCalledOnce()
  journal.append(said('три'))
  await journal.flush()
  expect(readFileSync(join(dir, 'events.jsonl'), 'utf8') === [full, 'раз', 'два', 'три'].map(line).join('')).toBe(true)
})

test.each(['EBUSY', 'EIO'])('a file that cannot be read for a moment (%s) keeps its history', async (code) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  write('events.jsonl', ['раз'])
  const journal = new ChatJournal(dir)
  vi.mocked(open).mockRejectedValueOnce(Object.assign(new Error(code), { code }))
  vi.mocked(appendFile).mockRejectedValueOnce(new Error('ENOSPC'))
  journal.append(said('два'))
  for (const _ of ['refused', 'written', 'nothing left']) await journal.flush()
  expect(readFileSync(join(dir, 'events.jsonl'), 'utf8')).toBe(line('раз') + line('два'))
})

test('a chat whose file is held for a moment is read whole', async () => {
  write('events.jsonl', ['раз'])
  vi.mocked(open).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY' }))
  expect(await read(new ChatJournal(dir))).toEqual({ texts: ['раз'], truncated: false })
})

test.each([
  { previous: 5000, current: 100, first: 1100, truncated: true },
  { previous: 0, current: 4000, first: 0, truncated: false },
  { previous: 1, current: 4000, first: 1, truncated: true },
  { previous: 3, current: 0, first: 0, truncated: false },
])('the tail of $previous and $current events', async ({ previous, current, first, truncated }) => {
  if (previous) write('events.1.jsonl', numbered(0, previous))
  if (current) write('events.jsonl', numbered(previous, current))
  expect(await read(new ChatJournal(dir))).toEqual({ texts: numbered(first, previous + current - first), truncated })
})

test('lines longer than a block, and letters on its border, are read whole', async () => {
  const texts = ['старое', 'я'.repeat(1_300_000), `${'ю'.repeat(700_000)}.`, 'э'.repeat(600_000)]
  write('events.jsonl', texts)
  const tail = await read(new ChatJournal(dir), 3)
  expect(tail.texts.map((text, index) => text === texts[index + 1])).toEqual([true, true, true])
  expect(tail.truncated).toBe(true)
})

test('what a full disk refuses is there all the same, and written as soon as there is room', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const logged = vi
    .spyOn(console, 'error')
    .mockClear()
    .mockImplementation(() => {})
  writeFileSync(join(dir, 'file'), '')
  const onStuck = vi.fn()
  const journal = new ChatJournal(join(dir, 'file', 'chat'), onStuck)
  journal.append(said('раз'))
  expect(await read(journal)).toEqual({ texts: ['раз'], truncated: false })
  expect(logged).toHaveBeenCalledWith('[chat/journal] запись не удалась:', expect.any(Error))
  journal.append(said('два'))
  expect(await read(journal)).toEqual({ texts: ['раз', 'два'], truncated: false })
  expect(logged).toHaveBeenCalledOnce()
  expect(onStuck).toHaveBeenLastCalledWith(true)
  rmSync(join(dir, 'file'))
  await vi.advanceTimersByTimeAsync(3000)
  expect(await read(journal)).toEqual({ texts: ['раз', 'два'], truncated: false })
  expect(readFileSync(join(dir, 'file', 'chat', 'events.jsonl'), 'utf8')).toBe(line('раз') + line('два'))
  expect(onStuck).toHaveBeenLastCalledWith(false)
})
