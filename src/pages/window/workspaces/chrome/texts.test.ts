// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { useSettingsStore } from '#pages/model/settings'
import { toggleLightTheme } from './light-theme.ts'
import { statusTitle } from './workspace-status.tsx'

test.each([
  [{ waiting: 2, working: 1, idle: 3 }, 'Ждут ответа: 2 · работает: 1 · закончили: 3'],
  [{ waiting: 1, working: 0, idle: 0 }, 'Ждёт ответа: 1'],
  [{ waiting: 0, working: 0, idle: 0 }, ''],
])('the title of %j', (counts, title) => {
  expect(statusTitle({ ...counts, total: 9 })).toBe(title)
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
