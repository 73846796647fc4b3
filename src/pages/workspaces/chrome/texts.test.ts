// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { useSettingsStore } from '#pages/model/settings'
import { toggleLightTheme } from './light-theme.ts'
import { filterNav, NAV } from './sidebar/sections.ts'
import { dateGroup, relTime } from './workspace-list/times.ts'
import { statusTitle } from './workspace-status.tsx'

afterEach(() => vi.useRealTimers())

test.each([
  ['шрифты', ['terminal']],
  ['темы', []],
  ['прокси vpn', ['network']],
  ['отошел', ['notifications']],
  ['  ', NAV.map(({ id }) => id)],
])('the settings search for "%s"', (query, ids) => {
  expect(filterNav(query).map(({ id }) => id)).toEqual(ids)
})

test.each([
  [{ waiting: 2, working: 1, idle: 3 }, 'Ждут ответа: 2 · работает: 1 · закончили: 3'],
  [{ waiting: 1, working: 0, idle: 0 }, 'Ждёт ответа: 1'],
  [{ waiting: 0, working: 0, idle: 0 }, ''],
])('the title of %j', (counts, title) => {
  expect(statusTitle({ ...counts, total: 9 })).toBe(title)
})

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

test.each([
  [-5, 'только что'],
  [59_999, 'только что'],
  [MINUTE, '1 мин назад'],
  [DAY - 1, '23 ч назад'],
  [DAY, '1 дн назад'],
  [30 * DAY, '1 мес назад'],
])('%i ms ago', (ago, text) => {
  vi.useFakeTimers()
  expect(relTime(Date.now() - ago)).toBe(text)
})

test('days are counted from the local midnight', () => {
  const now = new Date(2026, 5, 15, 13, 30).getTime()
  const midnight = new Date(2026, 5, 15).getTime()
  const groups = [0, -1, -6 * DAY, -6 * DAY - 1, -29 * DAY, -29 * DAY - 1].map((ms) => dateGroup(midnight + ms, now))
  expect(groups).toEqual(['Сегодня', 'Вчера', 'На этой неделе', 'В этом месяце', 'В этом месяце', 'Раньше'])
})

test('the theme switch returns to the dark theme that it left', () => {
  const theme = () => useSettingsStore.getState().settings.themeId
  useSettingsStore.getState().update({ themeId: 'nord' })
  toggleLightTheme()
  expect(theme()).toBe('quillstone-light')
  toggleLightTheme()
  expect(theme()).toBe('nord')
  localStorage.setItem('yelto.lastDarkTheme', 'gone')
  useSettingsStore.getState().update({ themeId: 'light' })
  toggleLightTheme()
  expect(theme()).toBe('default')
})
