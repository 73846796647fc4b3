// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { watchKeyboard } from '#pages/kit/keyboard'
import { renderPage } from '#pages/kit/ui/testing'
import type { Achievement, AchievementView, StatsSnapshot } from '#shared/online/statistics'
import { AchievementsView } from './achievements-view.tsx'
import { fmt } from './stat-cards.ts'
import { ToastHost } from './toast-host.tsx'
import { freePlace } from './toast-place.ts'
import { initToasts, useToastStore } from './toasts.ts'

afterEach(() => {
  vi.useRealTimers()
})

const view = (id: string, more?: Partial<AchievementView>) =>
  ({
    id,
    title: id,
    icon: '',
    description: '',
    category: 'A',
    tier: 'gold',
    cur: 0,
    need: 1,
    unlocked: false,
    ...more,
  }) as AchievementView

test.each([
  [12, '12'],
  [12.34, '12,3'],
  [1500, '1,5k'],
  [9999, '10k'],
  [12_345, '12k'],
  [999_999, '1M'],
  [2_500_000, '2,5M'],
  [10_000_000, '10M'],
  [Number.POSITIVE_INFINITY, '0'],
  ['Codex', 'Codex'],
])('a card shows %s as "%s"', (value, text) => expect(fmt(value)).toBe(text))

test('the last six achievements stand as toasts, and no key comes twice', () => {
  const main = fakeBridge()
  const unlock = (ids: string) =>
    main.emit(
      'onStatsUnlocked',
      [...ids].map((id) => ({ id }) as Achievement),
    )
  const shown = () => useToastStore.getState().toasts.map(({ key, ach }) => `${key} ${ach.id}`)
  const end = initToasts()
  unlock('abcdefgh')
  useToastStore.getState().dismiss('toast-8')
  useToastStore.getState().push(undefined)
  unlock('i')
  end()
  unlock('j')
  expect(shown()).toEqual(['toast-3 c', 'toast-4 d', 'toast-5 e', 'toast-6 f', 'toast-7 g', 'toast-9 i'])
})

test('toasts come one after the other, beside the active pane, and wait while somebody types', async () => {
  vi.useFakeTimers()
  const end = watchKeyboard()
  useToastStore.setState({ toasts: [] })
  const place = await renderPage(<ToastHost />)
  const shown = () => [...place.querySelectorAll('b')].map(({ textContent }) => textContent).join('')
  const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms))
  act(() => useToastStore.getState().push([...'abc'].map((id) => view(id))))
  pass(300)
  expect(shown()).toBe('a')
  pass(7000)
  pass(300)
  expect(shown()).toBe('b')
  fireEvent.click(screen.getByText('b'))
  pass(300)
  expect(shown()).toBe('c')
  fireEvent.keyDown(document.body, { key: 'x' })
  pass(2900)
  expect(shown()).toBe('')
  pass(400)
  expect(shown()).toBe('c')
  pass(7000)
  expect(shown()).toBe('')
  end()
})

test.each([
  ['in the sidebar', [0, 232], [240, 1400], 8],
  ['in a corner beside the active pane', undefined, [700, 1400], 16],
  ['at the right, when that is free', undefined, [0, 700], 1400 - 340 - 16],
  ['nowhere, when one pane fills the window', undefined, [0, 1400], undefined],
])('a toast stands %s', (_, sidebar, active, left) => {
  vi.stubGlobal('innerWidth', 1400)
  vi.stubGlobal('innerHeight', 900)
  const boxes: Record<string, number[] | undefined> = { '.sidebar': sidebar, '[data-pane-id].active': active }
  vi.spyOn(document, 'querySelectorAll').mockImplementation((selector) => {
    const box = boxes[selector]
    const rect = box && { left: box[0], right: box[1], top: 40, bottom: 900 }
    return (rect ? [{ getBoundingClientRect: () => rect }] : []) as unknown as NodeListOf<Element>
  })
  expect(freePlace()?.left).toBe(left)
  const dialog = document.body.appendChild(document.createElement('div'))
  dialog.setAttribute('aria-modal', 'true')
  expect(freePlace()).toBeUndefined()
  dialog.remove()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('figures that nobody could read are not zero', async () => {
  fakeBridge({ statsGet: () => Promise.reject(new Error('EIO')) })
  const place = await renderPage(<AchievementsView onClose={() => {}} />)
  await screen.findByText('Не удалось загрузить статистику.')
  expect(place.textContent).not.toMatch(/\d|Пока пусто/)
})

test('the window puts the nearest goals first and gives no secret away', async () => {
  const achievements = [
    view('hidden', { secret: true, cur: 1, need: 5 }),
    view('other', { category: 'B' }),
    view('near', { cur: 9999, need: 20_000 }),
    view('found', { secret: true, unlocked: true }),
  ]
  const snapshot = { guest: true, unlockedCount: 1, total: 4, achievements, display: {} } as StatsSnapshot
  fakeBridge({ statsGet: async () => snapshot })
  const place = await renderPage(<AchievementsView onClose={() => {}} />)
  const texts = (selector: string) => [...place.querySelectorAll(selector)].map(({ textContent }) => textContent)
  expect(texts('.ach-count small, h3')).toEqual(['открыто · 25%', 'Статистика', 'A 1/3', 'B 0/1'])
  expect(texts('li')).toEqual([
    'foundЗолото✓',
    'nearЗолото10k / 20k',
    '❓??????ЗолотоСкрытое достижение. Делайте своё дело — оно само найдёт вас.',
    'otherЗолото',
  ])
  fireEvent.click(screen.getByText('Открытые'))
  expect(texts('h3, li')).toEqual(['Статистика', 'A 1/1', 'foundЗолото✓'])
})
