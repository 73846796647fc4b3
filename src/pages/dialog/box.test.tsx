// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { renderPage } from '#pages/kit/ui/testing'
import type { ChooserView } from '#shared/window/dialogs'
import { Box } from './box.tsx'
import { Chooser } from './chooser.tsx'

test.each([
  [false, []],
  [true, ['Разрешить', 'Отмена']],
])('a careful box that is answerable: %s', async (answerable, working) => {
  const texts = { title: '', message: 'Купить?', buttons: ['Отмена', 'Разрешить'] }
  const view = { kind: 'box', type: 'question', ...texts, defaultButton: 0, cancelButton: 0, careful: true } as const
  await renderPage(<Box view={{ ...view, buttons: [...view.buttons] }} answerable={answerable} />)
  const buttons = screen.getAllByRole<HTMLButtonElement>('button').filter(({ disabled }) => !disabled)
  expect(buttons.map(({ textContent }) => textContent)).toEqual(working)
  expect(document.activeElement).toBe(document.body)
})

test.each([
  ['chooses it', undefined, 'Выбрать папку', { text: '/home/anna/shop' }],
  ['saves in it', 'a.txt', 'Сохранить', { text: '/home/anna/shop', name: 'a.txt' }],
])('who has typed the name of a new folder makes that folder and %s', async (_, saveName, choice, answer) => {
  const answers: Record<string, unknown> = { create: { path: '/home/anna/shop' }, close: {} }
  const fetch = vi.fn(async (_path: string, { body }: { body: string }) => Response.json(answers[JSON.parse(body)[0]]))
  vi.stubGlobal('fetch', fetch)
  const first = { folder: '/home/anna', parent: '/home', entries: [] }
  const view: ChooserView = { kind: 'chooser', title: '', folders: true, filterName: '', places: [], first, saveName }
  await renderPage(<Chooser view={view} />)
  fireEvent.click(screen.getByRole('button', { name: 'Новая папка' }))
  fireEvent.change(screen.getByRole('textbox', { name: 'Имя новой папки' }), { target: { value: 'shop' } })
  fireEvent.click(screen.getByRole('button', { name: choice }))
  const calls = () => fetch.mock.calls.map(([, { body }]) => JSON.parse(body))
  await vi.waitFor(() => expect(calls()).toHaveLength(2))
  expect(calls()).toEqual([
    ['create', '/home/anna', 'shop'],
    ['close', answer],
  ])
  vi.unstubAllGlobals()
})
