// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { clickNewcomer, renderPage } from '#pages/kit/ui/testing'
import { useThreads } from '#pages/model/chats'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { withParts } from '#pages/model/parts/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { ChatMeta } from '#shared/programs/chats'
import type { Workspace } from '#shared/window/state'
import { CommandPaletteHost } from './command-palette.tsx'
import type { PaletteEntry } from './entry.ts'
import { paletteMatch, swapLayout, visibleEntries } from './match.ts'
import { chatEntries, promptEntries } from './places.ts'

test.each([
  ['Настройки settings', 'ыуеештпы', true],
  ['Настройки settings', 'yfcnhjqrb', true],
  ['Запустить Claude здесь', 'здесь claude', true],
  ['Новый терминал здесь', 'claude здесь', false],
  ['Новый терминал', '  ', true],
])('"%s" for "%s": %s', (text, query, found) => {
  expect(paletteMatch(text, query)).toBe(found)
})

test('retyping keeps what both layouts share', () => {
  expect(swapLayout('Йцу 12')).toBe('qwe 12')
  expect(swapLayout('ghbdtn!')).toBe('привет!')
})

test('sections keep their order, and only an empty query shortens the long ones', () => {
  const entry = (section: PaletteEntry['section'], place: number) =>
    ({ id: `${section}${place}`, section, label: `запись ${place}`, run() {} }) satisfies PaletteEntry
  const prompts = Array.from({ length: 40 }, (_, place) => entry('Промпты', place))
  const entries = [...prompts, entry('Панели', 0), entry('Действия', 0)]
  const shown = visibleEntries(entries, ' ')
  expect(shown.length).toBe(27)
  expect(shown[0]?.section).toBe('Панели')
  expect(visibleEntries(entries, 'запись').length).toBe(42)
  const chats = Array.from({ length: 2000 }, (_, place) => entry('Чаты', place))
  expect(visibleEntries([...entries, ...chats], '')).toEqual(visibleEntries(entries, ''))
  expect(visibleEntries(chats, 'запись 1777').map(({ label }) => label)).toEqual(['запись 1777'])
  const named = { ...entry('Чаты', 0), label: 'Оплата картой', sub: '**Готово**' }
  const mention = chats.map((chat) => ({ ...chat, sub: 'Корзина, доставка и оплата картой' }))
  expect(visibleEntries([...mention, named], 'оплата картой')[0]).toEqual({ ...named, sub: 'Готово' })
  expect(visibleEntries(entries, 'действия').map(({ section }) => section)).toEqual(['Действия'])
})

// ── The dialog ──

const pane = (id: string, title: string) => ({
  id,
  title,
  agent: 'claude' as const,
  geom: { x: 0, y: 0, w: 9, h: 9, z: 0 },
})
const site: Workspace = {
  id: 'w',
  name: 'Сайт',
  root: '/site',
  panes: [pane('a', 'Вёрстка'), pane('b', 'Тесты')],
  activePaneId: 'a',
  layout: null,
  createdAt: 1,
  updatedAt: 1,
}
const ptyInput = vi.fn()
const manifest = { id: 'e', name: 'Часы', commands: [{ id: 'start', title: 'Пуск' }] }
const extensionsControl = vi.fn(async (action: string) => {
  if (action !== 'list') throw new Error('расширение остановлено')
  return { extensions: [{ enabled: true, manifest }] } as never
})

beforeEach(async () => {
  fakeBridge({
    ptyInput,
    extensionsControl,
    promptsList: async () => [{ id: 'p', title: 'Ревью', body: 'раз два', createdAt: 1 }],
  })
  HTMLElement.prototype.scrollIntoView = () => {}
  document.body.innerHTML = '<button id="before"></button><div id="root"></div>'
  document.getElementById('before')?.focus()
  useStore.setState({ loaded: true, workspaces: [site], activeWorkspaceId: 'w', screen: 'workspace' })
  useAgentStatusStore.setState({ statuses: { b: { paneId: 'b', status: 'waiting', event: 'Notification', ts: 1 } } })
  useChromeStore.getState().openPalette()
  await renderPage(withParts(<CommandPaletteHost />))
})

const rows = () => [...document.querySelectorAll('[role=option]')].map((row) => row.textContent)
const selected = () => document.querySelector('[role=option][aria-selected=true]')?.textContent
const key = (name: string) =>
  act(async () => {
    const event = new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true })
    document.activeElement?.dispatchEvent(event)
  })

test('who waits stands first, and only there; the combination of an action stands beside it', () => {
  expect(rows()[0]).toBe('Тестынужен ответ или разрешение↵ открыть')
  expect(rows().filter((row) => row?.startsWith('Тесты'))).toHaveLength(1)
  expect(rows()).toContain('Запустить Claude здесьCtrl+Alt+C')
})

test('an old chat is found by its title and opens', async () => {
  const chat = { id: 'old', kind: 'thread', title: 'Скидка в корзине' } as ChatMeta
  useThreads.setState({ threads: [chat] })
  onTestFinished(() => useThreads.setState(useThreads.getInitialState()))
  visibleEntries(chatEntries([chat]), 'скидка')[0]?.run()
  expect(useThreads.getState().activeId).toBe('old')
})

test('the keyboard chooses, the palette closes first, and the focus goes back', async () => {
  await key('ArrowUp')
  expect(selected()).toContain('Тесты')
  await key('ArrowDown')
  expect(selected()).toContain('Вёрстка')
  await key('ArrowUp')
  await key('Enter')
  expect(document.querySelector('.palette')).toBeNull()
  expect(document.activeElement?.id).toBe('before')
  expect(useStore.getState().workspaces[0]?.activePaneId).toBe('b')
})

test('Enter runs the row that was selected, also when the one above it goes', async () => {
  await key('ArrowDown')
  await act(async () => useAgentStatusStore.setState({ statuses: {} }))
  expect(rows()[0]).toContain('Вёрстка')
  expect(selected()).toContain('Вёрстка')
})

test('the selected row stays the same when others come in above it, and when its pane begins to wait too', async () => {
  const wait = (...panes: string[]) =>
    act(async () => {
      const statuses = panes.map((paneId, ts) => [paneId, { paneId, status: 'waiting', event: '', ts }])
      useAgentStatusStore.setState({ statuses: Object.fromEntries(statuses) })
    })
  await wait()
  for (const value of ['сай', 'сайт']) fireEvent.change(screen.getByRole('combobox'), { target: { value } })
  await wait('b')
  expect([rows()[0], selected()]).toEqual([expect.stringContaining('Тесты'), expect.stringContaining('Вёрстка')])
  await wait('a', 'b')
  expect(selected()).toContain('Вёрстка')
})

test('a click opens no row that an agent who begins to wait has just moved under the pointer', async () => {
  await clickNewcomer(document.querySelector('[role=option]')!)
  expect(rows()).not.toHaveLength(0)
})

test('a saved prompt is typed into the active pane, which comes into view, and waits there', async () => {
  await act(async () => useChromeStore.getState().setMode('chat'))
  const row = [...document.querySelectorAll<HTMLElement>('[role=option]')].find((one) => /Ревью/.test(one.textContent))
  await act(async () => row?.click())
  expect(ptyInput).toHaveBeenCalledWith('a', 'раз два')
  expect(useChromeStore.getState().mode).toBe('code')
})

test('without a pane there is nowhere to type one', () => {
  const [entry] = promptEntries([{ id: 'p', title: 'Ревью', body: 'раз', createdAt: 1 }], undefined)
  expect(entry).toMatchObject({ sub: 'нет активной панели', disabled: true })
})

test.each([
  ['the main window in the settings', '', undefined, true],
  ['a window of one workspace at once', '#popout=w', 'Часы: расширение остановлено', false],
])('what is wrong with an extension tells %s', async (_, hash, told, inSettings) => {
  location.hash = hash
  onTestFinished(() => {
    location.hash = ''
    useSettingsOpen.setState({ open: false })
  })
  const row = [...document.querySelectorAll<HTMLElement>('[role=option]')].find((one) => /Пуск/.test(one.textContent))
  await act(async () => row?.click())
  const dialog = document.querySelector('[role=alertdialog]')
  expect([dialog?.getAttribute('aria-label') ?? undefined, useSettingsOpen.getState().open]).toEqual([told, inSettings])
})
