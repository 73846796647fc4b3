// @vitest-environment happy-dom

import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { defaults } from '#shared/programs/settings'

const statsRecord = vi.fn()
const settingsSave = vi.fn()

async function openPage(kept: Record<string, string> = {}) {
  localStorage.clear()
  for (const [key, value] of Object.entries(kept)) localStorage.setItem(`yelto.${key}`, value)
  vi.resetModules()
  const modes = await import('./index.ts')
  const { useSettingsStore } = await import('#pages/model/settings')
  return { ...modes, chrome: modes.useChromeStore.getState, settings: useSettingsStore }
}

beforeEach(() => {
  vi.clearAllMocks()
  settingsSave.mockResolvedValue(defaults)
  fakeBridge({ statsRecord, settingsSave })
})

test('a window starts as it was, and as new when what it kept makes no sense', async () => {
  const kept = await openPage({ uiMode: 'chat', sidebarHidden: '1', drawer: 'usage' })
  expect(kept.chrome()).toMatchObject({ mode: 'chat', sidebarHidden: true, drawer: 'usage' })
  const odd = await openPage({ uiMode: 'settings', sidebarHidden: 'true', drawer: 'constructor' })
  expect(odd.chrome()).toMatchObject({ mode: 'code', sidebarHidden: false, drawer: null })
})

test('modes go round', async () => {
  const { stepMode } = await openPage()
  expect([stepMode('chat', 1), stepMode('agent', -1), stepMode('none', 1)]).toEqual(['agent', 'chat', 'chat'])
})

test('a chosen mode is kept, saved and counted; choosing agent mode again leads to the own agent', async () => {
  const { chrome, settings, setUiMode } = await openPage()
  settings.setState({ loaded: true })
  setUiMode('agent')
  expect(localStorage.getItem('yelto.uiMode')).toBe('agent')
  expect(settings.getState().settings.uiMode).toBe('agent')
  expect(statsRecord.mock.calls).toEqual([['ui_mode_changed', { mode: 'agent' }]])
  chrome().setAgentSurface('team')
  setUiMode('agent')
  expect(chrome().agentSurface).toBe('yelt')
  expect(statsRecord).toHaveBeenCalledTimes(1)
})

test('the stored mode is taken over, unless the user has chosen one before the settings came', async () => {
  const quiet = await openPage()
  quiet.settings.setState({ loaded: true })
  quiet.syncModeFromSettings('agent')
  expect(quiet.chrome().mode).toBe('agent')

  const quick = await openPage()
  quick.setUiMode('chat')
  quick.settings.setState({ loaded: true })
  quick.syncModeFromSettings('code')
  expect([quick.chrome().mode, quick.settings.getState().settings.uiMode]).toEqual(['chat', 'chat'])
})

test('a drawer that is not on screen opens instead of closing', async () => {
  const { chrome } = await openPage({ drawer: 'usage' })
  chrome().toggleDrawer('usage')
  expect(chrome().drawer).toBe('usage')
  expect(statsRecord.mock.calls.map(([event]) => event)).toEqual(['usage_panel_toggled'])
  const drawer = document.body.appendChild(document.createElement('aside'))
  drawer.dataset.sideDrawer = ''
  drawer.getClientRects = () => [new DOMRect(0, 0, 10, 10)] as unknown as DOMRectList
  chrome().toggleDrawer('usage')
  expect([chrome().drawer, localStorage.getItem('yelto.drawer')]).toEqual([null, null])
  drawer.remove()
})

test.each([
  [{ popout: true, settingsOpen: true }, 'workspace'],
  [{ settingsOpen: true, mode: 'agent' }, 'settings'],
  [{ mode: 'chat' }, 'chat'],
  [{}, 'dashboard'],
] as const)('a window with %j shows %s', async (window, view) => {
  const { resolveMainView } = await openPage()
  const rest = { mode: 'code', screen: 'dashboard', settingsOpen: false, popout: false } as const
  expect(resolveMainView({ ...rest, ...window })).toBe(view)
})

test('the side drawer opens in place of the settings, which would hide it', async () => {
  const { openDrawer, openSettings, useSettingsOpen } = await openPage()
  openSettings()
  openDrawer('usage')
  await vi.waitFor(() => expect(useSettingsOpen.getState().open).toBe(false))
})

test('the settings screen stays open while its last change cannot be saved', async () => {
  vi.stubGlobal('innerWidth', 1440)
  const { openSettings, toggleSettings, useSettingsOpen, settings } = await openPage()
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  openSettings('appearance')
  expect(useSettingsOpen.getState()).toMatchObject({ open: true, peek: true })
  openSettings()
  expect(useSettingsOpen.getState()).toMatchObject({ section: 'appearance', peek: false })
  settingsSave.mockRejectedValueOnce(new Error('Нет места'))
  settings.getState().update({ fontSize: 14 })
  await toggleSettings()
  expect(useSettingsOpen.getState().open).toBe(true)
  expect(log).toHaveBeenCalledWith('[settings] настройки не сохранены:', expect.any(Error))
  await toggleSettings()
  expect(useSettingsOpen.getState().open).toBe(false)
})

test('a full disk keeps nobody in the settings', async () => {
  const { openSettings, showCodeScreen, useSettingsOpen, settings } = await openPage()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  settingsSave.mockRejectedValue(new Error('Нет места'))
  const leave = async () => {
    showCodeScreen()
    await settings
      .getState()
      .flush()
      .catch(() => {})
    return !useSettingsOpen.getState().open
  }
  settings.getState().update({ fontSize: 14 })
  openSettings()
  expect([await leave(), await leave()]).toEqual([false, true])
  expect(settings.getState()).toMatchObject({ settings: { fontSize: 14 }, saveError: expect.any(String) })
  openSettings()
  expect(await leave()).toBe(false)
})
