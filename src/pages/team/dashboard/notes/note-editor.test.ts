// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { askUser } from '#pages/kit/ui'
import { createNoteEditor, type NoteEditor } from './note-editor.ts'

const tell = vi.hoisted(() => vi.fn())
vi.mock('#pages/kit/ui', () => ({
  askUser: vi.fn(),
  tellWhy: (what: string) => (failure: Error) => tell(what, failure.message),
}))

let disk: Record<string, string>
let editor: NoteEditor
const memoryRead = vi.fn<(root: string, name: string) => Promise<string>>()
const memoryWrite = vi.fn<(root: string, name: string, text: string) => Promise<void>>()

const shown = () => editor.store.getState().note

beforeEach(async () => {
  vi.resetAllMocks()
  localStorage.clear()
  disk = { a: 'A', b: 'B' }
  memoryRead.mockImplementation(async (_, name) => disk[name] ?? '')
  memoryWrite.mockImplementation(async (_, name, text) => void Object.assign(disk, { [name]: text }))
  fakeBridge({
    memoryRead,
    memoryWrite,
    memoryRescue: memoryWrite,
    memoryList: async () => ({ exists: true, notes: [] }),
  })
  editor = createNoteEditor('/p')
  await editor.open('a')
})

test.each([
  ['A', undefined, 'ours'],
  ['ours', undefined, 'ours'],
  ['theirs', true, 'ours'],
  ['theirs', false, 'theirs'],
])('with %j on disk and the answer %s, leaving the note stores %j', async (outside, answer, stored) => {
  vi.mocked(askUser).mockResolvedValue(!!answer)
  editor.edit('ours')
  disk.a = outside
  await editor.open('b')
  expect(askUser).toHaveBeenCalledTimes(answer === undefined ? 0 : 1)
  expect([disk.a, shown()?.text]).toEqual([stored, answer === false ? 'ours' : 'B'])
})

test('what another program has made unreadable meanwhile is not replaced without a question', async () => {
  vi.mocked(askUser).mockResolvedValue(false)
  editor.edit('ours')
  memoryRead.mockRejectedValueOnce(new Error('не в UTF-8'))
  expect([await editor.save(), disk.a]).toEqual([false, 'A'])
})

test('a failed write is told, and the note stays open', async () => {
  memoryWrite.mockRejectedValue(new Error('диск полон'))
  editor.edit('ours')
  await editor.open('b')
  expect(tell).toHaveBeenCalledWith('Не удалось сохранить заметку «a»', 'диск полон')
  expect(shown()).toMatchObject({ name: 'a', text: 'ours', dirty: true })
})

test('what is typed during a save, or while the next note is read, is saved too', async () => {
  editor.edit('one')
  memoryWrite.mockImplementationOnce(async (_, name, text) => {
    editor.edit('two')
    disk[name] = text
  })
  await Promise.all([editor.save(), editor.save()])
  expect(disk.a).toBe('two')
  memoryRead.mockImplementationOnce(async () => {
    editor.edit('three')
    return 'B'
  })
  await editor.open('b')
  expect([disk.a, shown()?.name]).toEqual(['three', 'b'])
  expect(askUser).not.toHaveBeenCalled()
  expect(localStorage).toHaveLength(0)
})

test('a slow save does not replace what was typed after it and saved on leaving', async () => {
  editor.edit('one')
  memoryRead.mockImplementationOnce(async () => {
    editor.edit('two')
    editor.leave()
    return 'A'
  })
  await editor.save()
  expect(disk.a).toBe('two')
})

test('who stays after all goes on with what was saved, or is still unsaved', async () => {
  editor.edit('one')
  editor.leave()
  await vi.waitFor(() => expect(shown()).toMatchObject({ base: 'one', dirty: false }))
  editor.edit('two')
  memoryWrite.mockRejectedValueOnce(new Error('диск полон'))
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  editor.leave()
  await vi.waitFor(() => expect(shown()?.dirty).toBe(true))
  await editor.save()
  expect(disk.a).toBe('two')
  expect(askUser).not.toHaveBeenCalled()
})

test('of two openings the later one holds, whichever is read first', async () => {
  let answer = (_text: string) => {}
  memoryRead.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const slow = editor.open('b')
  await editor.open('c')
  answer('B')
  await slow
  expect(shown()?.name).toBe('c')
})

test('an edit that never reached the disk is offered again, and still does not replace a change from outside', async () => {
  editor.edit('ours')
  disk.a = 'theirs'
  editor = createNoteEditor('/p')
  await editor.open('a')
  expect(shown()).toMatchObject({ text: 'theirs', offered: { text: 'ours' } })
  editor.answerOffer(true)
  expect([await editor.save(), disk.a, shown()?.text]).toEqual([false, 'theirs', 'ours'])
})

test('the open note follows what an agent writes, until the user has begun to change it', async () => {
  disk.a = 'theirs'
  await editor.follow()
  expect(shown()).toMatchObject({ text: 'theirs', dirty: false })
  memoryRead.mockImplementationOnce(async () => {
    editor.edit('ours')
    return 'newer'
  })
  await editor.follow()
  await editor.follow()
  expect(shown()).toMatchObject({ text: 'ours', base: 'theirs', dirty: true })
})
