// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { isDisabled, renderPage } from '#pages/kit/ui/testing'
import { fmtSize } from '#shared/base'
import type { ProfilesSnapshot, ProfileView } from '#shared/window/profiles'
import { badge } from './format.ts'
import { useProfileStore } from './index.ts'
import { ProfilesModal } from './profiles-modal.tsx'

const profile = (id: string, more: Partial<ProfileView> = {}): ProfileView => ({
  id,
  name: id,
  emoji: '',
  createdAt: 1,
  root: `/data/profiles/${id}`,
  hasData: ['skills'],
  running: false,
  ...more,
})

const snapshotOf = (...others: ProfileView[]): ProfilesSnapshot => ({
  active: 'default',
  startup: 'default',
  profiles: [profile('default', { name: 'Основной', emoji: '🏠', builtin: true, running: true }), ...others],
  categories: [
    { id: 'skills', label: 'Скиллы агентов', hint: 'целиком', sensitive: false },
    { id: 'browser', label: 'Браузер', hint: 'входы', sensitive: true },
  ],
})

const onClose = vi.fn()
const bridge = {
  profilesList: vi.fn(),
  profilesSize: vi.fn(),
  profilesCreate: vi.fn(),
  profilesRename: vi.fn(),
  profilesDelete: vi.fn(),
  profilesCopy: vi.fn(),
  profilesReveal: vi.fn(),
  profilesSwitch: vi.fn(),
}

const pressEscape = () => dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  fakeBridge(bridge)
  bridge.profilesSize.mockResolvedValue(5_000_000)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.resetAllMocks()
})

async function show(...others: ProfileView[]) {
  bridge.profilesList.mockResolvedValue(snapshotOf(...others))
  await renderPage(<ProfilesModal onClose={onClose} />)
}

const buttons = (within: ParentNode = document) => [...within.querySelectorAll('button')]
const card = (name: string) => document.querySelector(`section[aria-label="${name}"]`)!
const text = () => document.body.textContent ?? ''

async function press(label: string, within?: ParentNode) {
  const button = buttons(within).find(({ textContent }) => textContent === label)
  expect(button?.disabled, label).toBe(false)
  await act(async () => button!.click())
}

async function fill(field: string, value: string) {
  const element = document.querySelector<HTMLInputElement | HTMLSelectElement>(field)!
  await act(async () => {
    Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')!.set!.call(element, value)
    element.dispatchEvent(new Event(element.tagName === 'SELECT' ? 'change' : 'input', { bubbles: true }))
  })
}

test('a card offers what its profile allows', async () => {
  await show(profile('idle'), profile('open', { running: true }))
  const offers = (name: string) =>
    buttons(card(name)).map(
      (button) => (button.textContent || button.getAttribute('aria-label')) + (isDisabled(button) ? ' -' : ''),
    )
  expect(offers('Основной')).toEqual(['Импорт… -', 'Имя', 'Открыть папку профиля'])
  expect(offers('idle')).toEqual(['Открыть', 'Импорт…', 'Имя', 'Открыть папку профиля', 'Удалить'])
  expect(offers('open')).toEqual(['Показать окно', 'Импорт… -', 'Имя', 'Открыть папку профиля'])
  expect(text()).toContain('сейчас: 🏠 Основной')
  expect(useProfileStore.getState()).toMatchObject({ active: { id: 'default' }, count: 3 })
})

test('an import shows its errors and stays, or tells what it brought', async () => {
  await show(profile('idle'), profile('other', { hasData: ['browser'] }))
  await press('Импорт…', card('idle'))
  const [skills, browser] = document.querySelectorAll<HTMLInputElement>('input[type=checkbox]')
  expect([document.querySelector('select')!.value, browser!.disabled]).toEqual(['default', true])
  expect(isDisabled(buttons().find(({ textContent }) => textContent === 'Перенести (0)')!)).toBe(true)

  await act(async () => skills!.click())
  const report = { ok: false, copied: ['Скиллы агентов'], empty: [], errors: [], collisions: [] }
  bridge.profilesCopy.mockResolvedValue({ ...report, errors: ['one', 'two'] })
  await press('Перенести (1)')
  expect(bridge.profilesCopy).toHaveBeenCalledWith({ from: 'default', to: 'idle', categories: ['skills'] })
  expect(document.querySelector('[role=alert]')!.textContent).toBe('one\ntwo\nПеренесено: Скиллы агентов.')

  bridge.profilesCopy.mockResolvedValue({ ...report, ok: true, empty: ['Браузер'] })
  await press('Перенести (1)')
  expect(text()).toContain('Перенесено в «idle»: Скиллы агентов. Пусто в источнике: Браузер.')

  await press('Импорт…', card('idle'))
  await act(async () => document.querySelector<HTMLInputElement>('input[type=checkbox]')!.click())
  await fill('select', 'other')
  expect(buttons().some(({ textContent }) => textContent === 'Перенести (0)')).toBe(true)
})

test('an import asks about what both profiles have', async () => {
  await show(profile('idle'))
  await press('Импорт…', card('idle'))
  const skills = () => act(async () => document.querySelector<HTMLInputElement>('input[type=checkbox]')!.click())
  await skills()
  const collisions = [{ category: 'Скиллы агентов', names: ['review'] }]
  bridge.profilesCopy.mockResolvedValue({ ok: false, copied: [], empty: [], errors: [], collisions })
  await press('Перенести (1)')
  expect(text()).toContain('Скиллы агентов: review')
  // Another choice is another question.
  await skills()
  await skills()
  expect(text()).not.toContain('review')
  await press('Перенести (1)')

  const report = { ok: true, copied: ['Скиллы агентов'], empty: [], errors: [], collisions: [] }
  bridge.profilesCopy.mockResolvedValue(report)
  await press('Оставить прежнее')
  const order = { from: 'default', to: 'idle', categories: ['skills'] }
  expect(bridge.profilesCopy).toHaveBeenLastCalledWith({ ...order, collisions: 'keep' })
  expect(text()).toContain('Перенесено в «idle»: Скиллы агентов.')
})

test('a new profile is created and entered; what could not be copied is told', async () => {
  await show()
  await press('Новый профиль')
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Название профиля')
  await fill('[aria-label="Название профиля"]', 'Видео')
  const copy = { copied: [], empty: [], errors: ['Скиллы агентов: нет места'] }
  bridge.profilesCreate.mockResolvedValue({ ok: true, id: 'video', snapshot: snapshotOf(profile('video')), copy })
  bridge.profilesSwitch.mockResolvedValue({ ok: true })
  await press('Создать и войти')
  expect(bridge.profilesCreate).toHaveBeenCalledWith({ name: 'Видео', emoji: '', categories: [] })
  expect(bridge.profilesSwitch).toHaveBeenCalledWith('video')
  expect(text()).toContain('Профиль открыт в отдельном окне.')
  expect(text()).toContain('нет места')
})

test('a deletion that failed is not called a success', async () => {
  await show(profile('idle'))
  await press('Удалить', card('idle'))
  expect(text()).toContain('вместе со всеми его данными (4,8 МБ)?')
  bridge.profilesDelete.mockResolvedValue({ ok: false, error: 'папка занята' })
  await press('Удалить навсегда')
  expect(text()).toContain('папка занята')
  expect(text()).not.toContain('удалён вместе с данными')

  await press('Удалить', card('idle'))
  bridge.profilesDelete.mockResolvedValue({ ok: true, snapshot: snapshotOf() })
  await press('Удалить навсегда')
  expect(text()).toContain('Профиль «idle» удалён вместе с данными.')
  expect(card('idle')).toBeNull()
})

test('Escape leads one step back', async () => {
  await show(profile('idle'))
  await press('Имя', card('idle'))
  await act(async () => pressEscape())
  expect([document.querySelector('h2')!.textContent, onClose.mock.calls.length]).toEqual(['Профили', 0])
  await act(async () => pressEscape())
  expect(onClose).toHaveBeenCalledOnce()
})

test('sizes and badges', () => {
  expect([0, 512, 5_000_000, 104_857_600, 2 * 1024 ** 3].map(fmtSize)).toEqual(['', '1 КБ', '4,8 МБ', '100 МБ', '2 ГБ'])
  expect([' 🎬 ', ''].map((emoji) => badge({ emoji, name: ' work' }))).toEqual(['🎬', 'W'])
  expect(badge({ emoji: ' ', name: ' ' })).toBe('?')
})
