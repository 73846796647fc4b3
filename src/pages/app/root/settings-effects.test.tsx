// @vitest-environment happy-dom

import { cleanup } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { lastTheme } from '#pages/kit/themes'
import { renderPage } from '#pages/kit/ui/testing'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import { type AppSettings, defaults, normalizeSettings } from '#shared/programs/settings'
import { MainApp } from './main-app.tsx'

const MINUTE_MS = 60_000
const initial = useStore.getState()
const before: AppSettings = { ...defaults, onboarded: true, startOnDashboard: false }

let main: FakeBridge
const settled = () => act(async () => {})

/** The window as it starts with these settings. */
async function open(settings: AppSettings) {
  main = fakeBridge({
    loadState: async () => ({ version: 1, workspaces: [workspace('w')], activeWorkspaceId: 'w' }),
    settingsLoad: async () => settings,
    settingsSave: async (change) => normalizeSettings({ ...settings, ...change }),
    listPopouts: async () => [],
    turnOffers: async () => [],
    agentStatuses: async () => [],
    parallelList: async () => [],
    backgroundsData: async () => 'data:image/png;base64,',
  })
  await renderPage(<MainApp />)
  await settled()
}

beforeEach(() => {
  sessionStorage.clear()
  useStore.setState(initial, true)
  useSettingsStore.setState({ loaded: false })
  useChromeStore.setState({ returnInfo: null, paletteOpen: false })
})

// The last change is saved a moment later.
afterEach(() => act(() => useSettingsStore.getState().flush()))

const styleOf = (selector: string, name: string) =>
  document.querySelector<HTMLElement>(selector)?.style.getPropertyValue(name)
const background = (name: string) => styleOf('[data-workspace-area]', name)
const quickButtons = () =>
  [...document.querySelectorAll('.title-quick')].map((button) => button.getAttribute('aria-label'))

async function opensPalette(key: string) {
  useChromeStore.setState({ paletteOpen: false })
  const press = { code: `Key${key}`, key, ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true }
  await act(async () => document.body.dispatchEvent(new KeyboardEvent('keydown', press)))
  return useChromeStore.getState().paletteOpen
}

async function greetsAfter(minutes: number) {
  await act(async () => main.emit('onWindowReturned', { since: 1, awayMs: minutes * MINUTE_MS }))
  const greets = useChromeStore.getState().returnInfo !== null
  await act(async () => useChromeStore.getState().closeReturn())
  return greets
}

const COUNTED = { quickBarMode: 'auto', quickBarCounts: { memory: 9, usage: 5 } } as const

/** Some settings show only together with others. */
const EFFECTS: { change: Partial<AppSettings>; look(): unknown; seen: unknown }[] = [
  { change: { themeId: 'nord' }, look: () => lastTheme().id, seen: 'nord' },
  { change: { paneOpacity: 0.8 }, look: () => styleOf('.page-frame', '--pane-alpha'), seen: '0.8' },
  { change: { sidebarWidth: 300 }, look: () => styleOf('.page-frame', '--sidebar-w'), seen: '300px' },
  { change: { backgroundId: 'custom:x', backgroundDim: 0.7 }, look: () => background('--bg-dim'), seen: '0.7' },
  { change: { backgroundId: 'custom:x', backgroundBlur: 4 }, look: () => background('--bg-filter'), seen: 'blur(4px)' },
  { change: { quickBarItems: ['memory'] }, look: quickButtons, seen: ['Память'] },
  { change: { ...COUNTED, quickBarAutoCount: 2 }, look: quickButtons, seen: ['Память', 'Расход'] },
  { change: { quickBarVoice: false }, look: () => document.querySelector('.voice-control'), seen: null },
  { change: { hotkeys: { palette: 'Ctrl+Shift+Y' } }, look: () => opensPalette('Y'), seen: true },
  { change: { returnScreen: false }, look: () => greetsAfter(30), seen: false },
  { change: { returnAfterMin: 60 }, look: () => greetsAfter(30), seen: false },
]

test.each(EFFECTS)('$change shows at once', async ({ change, look, seen }) => {
  await open(before)
  expect(await look()).not.toEqual(seen)
  await act(async () => useSettingsStore.getState().update(change))
  expect(await look()).toEqual(seen)
})

test.each(EFFECTS)('$change shows in a window that starts with it', async ({ change, look, seen }) => {
  await open({ ...before, ...change })
  expect(await look()).toEqual(seen)
})

test.each([true, false])('startOnDashboard %s chooses the first screen', async (startOnDashboard) => {
  await open({ ...before, startOnDashboard })
  expect(useStore.getState().screen).toBe(startOnDashboard ? 'dashboard' : 'workspace')
})

test('a page that is loaded anew, as after a crash, shows what it showed', async () => {
  await open({ ...before, startOnDashboard: true })
  act(() => useStore.getState().setActiveWorkspace('w'))
  cleanup()
  useStore.setState(initial, true)
  await open({ ...before, startOnDashboard: true })
  expect(useStore.getState().screen).toBe('workspace')
})
