// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { SavedLoginView } from '#shared/browser'
import { BrowserPasswords, LoginMenu } from './index.ts'

const ANNA = { id: 'a', profileId: 'main', origin: 'https://a.example', username: 'anna', createdAt: 1, updatedAt: 1 }
const LOGINS: SavedLoginView[] = [
  { ...ANNA, note: 'СТЕНД' },
  { ...ANNA, id: 'b', profileId: 'iso-pane', username: '', empty: true },
]

const click = (element: Element) => act(async () => void fireEvent.click(element))
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })

async function showPasswords() {
  const browserLoginSave = vi.fn(async () => null)
  fakeBridge({
    browserLoginSave,
    browserLoginReveal: async (id) => (id === 'a' ? null : ''),
    browserLoginsList: async () => LOGINS,
    browserLoginsStatus: async () => ({ encrypted: false, count: 2, path: 'file' }),
    browserLoginsNever: async () => [],
  })
  await renderPage(<BrowserPasswords profiles={{ profiles: [], defaultId: '' }} />)
  return browserLoginSave
}

test('the search ignores letter case', async () => {
  await showPasswords()
  type('Поиск паролей', ' стенд')
  expect(screen.getByRole('listitem').textContent).toBe('a.example · anna•••••••• · СТЕНД')
})

test('a login that an agent made with cookies of its own is named as its', async () => {
  await showPasswords()
  await click(screen.getAllByLabelText('Изменить')[1]!)
  expect(screen.getByLabelText('Профиль').textContent).toContain('Агент (изолированно)')
})

test('a password that cannot be opened now does not count as missing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await showPasswords()
  for (const button of screen.getAllByLabelText('Показать пароль')) await click(button)
  expect(screen.getByRole('alert').textContent).toBe('Не удалось показать пароль: ключница ОС сейчас его не открывает')
  expect(screen.getAllByText('(пароль не сохранён)')).toHaveLength(1)
})

test('passwords that cannot be read are not called missing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const fail = () => Promise.reject(new Error('нет прав доступа'))
  fakeBridge({ browserLoginsList: fail, browserLoginsStatus: fail, browserLoginsNever: fail, browserPaneLogins: fail })
  await renderPage(<BrowserPasswords profiles={{ profiles: [], defaultId: '' }} />)
  expect(document.body.textContent).toContain('Не удалось прочитать пароли: нет прав доступа')
  expect(screen.queryByText(/Паролей пока нет/)).toBeNull()
  await renderPage(<LoginMenu anchor={document.body} paneId="p" onClose={() => {}} onDone={() => {}} />)
  expect(screen.getByRole('menu').textContent).toContain('нет прав доступа')
})

test('a refused login says why, and what was typed stays', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const save = await showPasswords()
  await click(screen.getByText('Добавить'))
  type('Сайт', 'localhost:3000')
  await click(screen.getByText('Сохранить'))
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ origin: 'http://localhost:3000' }))
  type('Сайт', ' b.example ')
  type('Пароль', 'secret')
  await click(screen.getByText('Сохранить'))
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ profileId: 'main', origin: 'https://b.example' }))
  expect(screen.getByRole('alert').textContent).toBe('Не удалось сохранить: ключница ОС недоступна')
  expect(screen.getByLabelText<HTMLInputElement>('Пароль').value).toBe('secret')
})

test('a login that is added without a password is stored without one', async () => {
  const save = await showPasswords()
  await click(screen.getByText('Добавить'))
  type('Сайт', 'a.example')
  type('Логин', 'anna')
  await click(screen.getByText('Сохранить'))
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ username: 'anna', password: '' }))
})

test('Escape in the form closes it alone, and the button has the focus again', async () => {
  await showPasswords()
  const add = screen.getByText('Добавить')
  add.focus()
  await click(add)
  const leavesSettingsOpen = await act(async () => !fireEvent.keyDown(screen.getByLabelText('Сайт'), { key: 'Escape' }))
  expect([leavesSettingsOpen, screen.queryByLabelText('Сайт')]).toEqual([true, null])
  expect(document.activeElement).toBe(add)
})

test('of several logins each can be filled in without sending', async () => {
  const onDone = vi.fn()
  const browserFillLogin = vi.fn().mockResolvedValue({ ok: true, stage: 'username', username: 'anna' })
  fakeBridge({ browserFillLogin, browserPaneLogins: async () => LOGINS })
  await renderPage(<LoginMenu anchor={document.body} paneId="p" onClose={() => {}} onDone={onDone} />)
  expect(screen.queryByText('Только заполнить, не входить')).toBeNull()
  await click(screen.getAllByText('заполнить')[0]!)
  expect(browserFillLogin).toHaveBeenCalledWith('p', { username: 'anna', submit: false })
  expect(onDone).toHaveBeenCalledWith('Введён логин anna. Дальше — второй шаг с паролем.')
})
