// @vitest-environment happy-dom

import { act, fireEvent, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { Achievement, AchievementView, StatsSnapshot } from '#shared/online/statistics'
import { AchievementsView } from './achievements-view.tsx'
import { fmt } from './stat-cards.ts'
import { ToastHost } from './toast-host.tsx'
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
  [12.34, '12.3'],
  [1500, '1.5k'],
  [9999, '10.0k'],
  [12_345, '12k'],
  [999_999, '1000k'],
  [2_500_000, '2.5M'],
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

test('each toast has its own time, and a click ends it sooner', async () => {
  vi.useFakeTimers()
  useToastStore.setState({ toasts: [] })
  const place = await renderPage(<ToastHost />)
  const shown = () => [...place.querySelectorAll('b')].map(({ textContent }) => textContent).join('')
  for (const ids of ['a', 'bc']) {
    act(() => useToastStore.getState().push([...ids].map((id) => view(id))))
    act(() => vi.advanceTimersByTime(3000))
  }
  fireEvent.click(screen.getByText('b'))
  expect(shown()).toBe('ac')
  act(() => vi.advanceTimersByTime(500))
  expect(shown()).toBe('c')
  act(() => vi.advanceTimersByTime(3000))
  expect(shown()).toBe('')
})

test('the window puts the nearest goals first and gives no secret away', async () => {
  const achievements = [
    view('hidden', { secret: true, cur: 1, need: 5 }),
    view('other', { category: 'B' }),
    view('near', { cur: 9999, need: 20_000 }),
    view('found', { secret: true, unlocked: true }),
  ]
  fakeBridge({ statsGet: async () => ({ guest: true, unlockedCount: 1, total: 4, achievements }) as StatsSnapshot })
  const place = await renderPage(<AchievementsView onClose={() => {}} />)
  const texts = (selector: string) => [...place.querySelectorAll(selector)].map(({ textContent }) => textContent)
  expect(texts('.ach-count small, h3')).toEqual(['открыто · 25%', 'Статистика', 'A 1/3', 'B 0/1'])
  expect(texts('li')).toEqual([
    'foundЗолото✓',
    'nearЗолото10.0k / 20k',
    '❓??????ЗолотоСкрытое достижение. Делай своё дело — оно само найдёт тебя.',
    'otherЗолото',
  ])
  fireEvent.click(screen.getByText('Открытые'))
  expect(texts('h3, li')).toEqual(['Статистика', 'A 1/1', 'foundЗолото✓'])
})
