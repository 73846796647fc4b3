// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fill, press, renderPage } from '#pages/kit/ui/testing'
import type { SavedPrompt } from '#shared/library/items'
import { LibraryBody } from './library-body.tsx'

const SAVE = /^(Добавить|Сохранить|Сохранено ✓)$/

test('what another window has saved meanwhile is replaced only after a question', async () => {
  let stored: SavedPrompt = { id: 'p', title: 'Ревью', body: 'раз', createdAt: 1 }
  const promptsSave = vi.fn(async (change: object) => {
    stored = { ...stored, ...change }
    return stored
  })
  fakeBridge({ promptsList: async () => [stored], promptsSave })
  await renderPage(<LibraryBody hasTarget onInsert={() => {}} onClose={() => {}} />)
  await act(async () => screen.getAllByRole('button', { name: 'Новый промпт' })[0]?.click())
  for (const text of ['два', 'три']) {
    await fill('Текст промпта', text)
    await press(SAVE)
    expect(stored.body).toBe(text)
  }

  stored = { ...stored, body: 'из другого окна' }
  await fill('Текст промпта', 'четыре')
  await press(SAVE)
  await press('Отмена')
  expect(stored.body).toBe('из другого окна')
  await press(SAVE)
  await press('Сохранить поверх')
  expect(stored.body).toBe('четыре')
  expect(promptsSave).toHaveBeenCalledTimes(3)
})

test('another prompt takes the place of an unsaved one only after a question', async () => {
  fakeBridge({ promptsList: async () => [] })
  await renderPage(<LibraryBody hasTarget onInsert={() => {}} onClose={() => {}} />)
  const written = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Текст промпта' }).value
  await act(async () => screen.getAllByRole('button', { name: 'Новый промпт' })[0]?.click())
  await fill('Текст промпта', 'долгая работа')
  await press('Новый промпт')
  await press('Отмена')
  expect(written()).toBe('долгая работа')
  await press('Новый промпт')
  await press('Отбросить')
  expect(written()).toBe('')
})
