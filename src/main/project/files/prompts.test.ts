import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { folderWith } from '#main/base/path-guards/testing'
import { createPrompts } from './prompts.ts'

vi.spyOn(console, 'error').mockImplementation(() => {})

function library(stored?: unknown) {
  const at = folderWith(stored === undefined ? {} : { 'prompts.json': JSON.stringify(stored) })
  return { at, ...createPrompts(at('prompts.json')) }
}

test('an update keeps what it does not name, its time and its place', async () => {
  const { listPrompts, savePrompt, deletePrompt } = library([
    { id: 'old', title: 'Старый', body: 'текст', tags: ['а'], createdAt: 1, extra: true },
    { id: 'new', title: 'Новый', createdAt: 2 },
    null,
    { id: 'empty', title: ' ' },
  ])
  await savePrompt({ id: 'old', title: ' ', tags: [], createdAt: 3 })
  const old = { id: 'old', title: 'Без названия', body: 'текст', createdAt: 1 }
  expect(await listPrompts()).toEqual([{ id: 'new', title: 'Новый', body: '', createdAt: 2 }, old])
  await expect(savePrompt({ id: 'new', title: '' })).rejects.toThrow('Пустой промпт')
  await deletePrompt('new')
  expect(await listPrompts()).toEqual([old])
})

test('saves that come together all land', async () => {
  const { listPrompts, savePrompt } = library()
  await Promise.all(['а', 'б', 'в'].map((title) => savePrompt({ title })))
  expect(await listPrompts()).toHaveLength(3)
})

test('editing a record without an id makes no second copy', async () => {
  const { listPrompts, savePrompt } = library([{ title: 'Ручной' }, { title: 'Ручной' }])
  const [first] = await listPrompts()
  await savePrompt({ id: first!.id, body: 'текст' })
  expect((await listPrompts()).map(({ body }) => body).sort()).toEqual(['', 'текст'])
})

test('a damaged file is put aside, not written over', async () => {
  const { at, savePrompt, listPrompts } = library({ title: 'не список' })
  await savePrompt({ title: 'Новый' })
  const aside = readdirSync(at()).find((name) => name.startsWith('prompts.json.broken-'))
  expect(readFileSync(at(aside), 'utf8')).toContain('не список')
  expect(await listPrompts()).toHaveLength(1)
})

test('prompts that cannot be read are not called missing', async () => {
  const { at, listPrompts } = library()
  mkdirSync(at('prompts.json'))
  await expect(listPrompts()).rejects.toThrow('сейчас не читается')
})

test('a write that fails fails the request, and deleting nothing writes nothing', async () => {
  const { at, savePrompt, deletePrompt } = library([{ id: 'a', title: 'Есть' }])
  mkdirSync(at('prompts.json.tmp'))
  await expect(savePrompt({ title: 'Новый' })).rejects.toThrow()
  await expect(deletePrompt('a')).rejects.toThrow()
  await deletePrompt('unknown')
})
