// @vitest-environment happy-dom

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { type AppSettings, defaults, type SettingsChange } from '#shared/programs/settings'

const settingsSave = vi.fn<(change: SettingsChange) => Promise<AppSettings>>()
let stored: AppSettings

async function openPage() {
  vi.resetModules()
  const { followSettings, useSettingsStore } = await import('./index.ts')
  onTestFinished(followSettings())
  return useSettingsStore.getState
}

/** Answers as the main process does: merged, trimmed, clamped. */
const save = async (change: SettingsChange) => {
  stored = Object.assign({}, stored, change)
  return { ...stored, claudeCmd: stored.claudeCmd.trim(), notifyWidth: Math.min(stored.notifyWidth, 900) }
}
let main: FakeBridge

/** The main process answers the next save when the returned function is called. */
function holdNextSave(): () => void {
  let answer = () => {}
  const asked = new Promise<void>((resolve) => {
    answer = resolve
  })
  settingsSave.mockImplementationOnce((change) => asked.then(() => save(change)))
  return answer
}

beforeEach(() => {
  vi.useFakeTimers()
  stored = defaults
  settingsSave.mockReset().mockImplementation(save)
  main = fakeBridge({
    settingsSave,
    settingsLoad: async () => stored,
  })
})

test('quick changes are one save, and its answer is taken over but for texts as typed', async () => {
  const state = await openPage()
  state().update({ notifyWidth: 10 })
  vi.advanceTimersByTime(399)
  state().update({ notifyWidth: 5000, claudeCmd: 'claude ' })
  expect(state().settings.notifyWidth).toBe(5000)
  await vi.advanceTimersByTimeAsync(400)
  expect(settingsSave.mock.calls).toEqual([[{ notifyWidth: 5000, claudeCmd: 'claude ' }]])
  expect(state().settings).toMatchObject({ notifyWidth: 900, claudeCmd: 'claude ' })
})

test('a change made during a save survives the answer and is saved next', async () => {
  const state = await openPage()
  const answer = holdNextSave()
  state().update({ fontSize: 14 })
  const first = state().flush()
  await vi.advanceTimersByTimeAsync(0)
  state().update({ fontSize: 15 })
  const second = state().flush()
  await vi.advanceTimersByTimeAsync(0)
  expect(settingsSave).toHaveBeenCalledTimes(1)
  answer()
  await first
  expect(state().settings.fontSize).toBe(15)
  await second
  expect(settingsSave.mock.lastCall).toEqual([{ fontSize: 15 }])
})

test('what could not be saved goes with the next save', async () => {
  const state = await openPage()
  settingsSave.mockRejectedValueOnce(new Error('Нет места'))
  state().update({ fontSize: 14, soundVolume: 0.1 })
  await expect(state().flush()).rejects.toThrow('Нет места')
  expect(state().saveError).toBe('Настройки не сохранены. Нет места')
  expect(state().settings.fontSize).toBe(14)
  state().update({ fontSize: 16 })
  await state().flush()
  expect(settingsSave.mock.lastCall).toEqual([{ fontSize: 16, soundVolume: 0.1 }])
  expect(state().saveError).toBeNull()
  await state().flush()
  expect(settingsSave).toHaveBeenCalledTimes(2)
})

test('a failed save does not bring back a value that a later save has replaced', async () => {
  const state = await openPage()
  settingsSave.mockRejectedValueOnce(new Error('Нет места'))
  state().update({ fontSize: 14, soundVolume: 0.1 })
  const first = state().flush()
  state().update({ fontSize: 15 })
  await Promise.allSettled([first, state().flush()])
  expect(state().settings).toMatchObject({ fontSize: 15, soundVolume: 0.1 })
  await state().flush()
  expect(stored).toMatchObject({ fontSize: 15, soundVolume: 0.1 })
})

test('another window changes everything but what is being changed here', async () => {
  const state = await openPage()
  state().update({ fontSize: 14 })
  main.emit('onSettingsChanged', { ...defaults, fontSize: 20, themeId: 'nord' })
  expect(state().settings).toMatchObject({ fontSize: 14, themeId: 'nord' })
})

test('what another window tells during a save or while the settings load does not bring back older values', async () => {
  const state = await openPage()
  const answer = holdNextSave()
  state().update({ fontSize: 14 })
  const first = state().flush()
  await vi.advanceTimersByTimeAsync(0)
  main.emit('onSettingsChanged', { ...defaults, fontSize: 13 })
  state().update({ themeId: 'nord' })
  answer()
  await first
  expect(state().settings).toMatchObject({ fontSize: 14, themeId: 'nord' })
  await state().flush()

  const loading = state().load()
  main.emit('onSettingsChanged', { ...stored, fontSize: 20 })
  await loading
  expect(state().settings).toMatchObject({ fontSize: 20, themeId: 'nord' })
})

test('a page that closes sends its last changes at once, even behind a save that is still running', async () => {
  const state = await openPage()
  settingsSave.mockReturnValueOnce(new Promise(() => {}))
  state().update({ fontSize: 14 })
  state().flush()
  await vi.advanceTimersByTimeAsync(0)
  // This one has left the debounce and waits for the first answer.
  state().update({ soundVolume: 0.1, themeId: 'dracula' })
  await vi.advanceTimersByTimeAsync(400)
  state().update({ themeId: 'nord' })
  dispatchEvent(new Event('pagehide'))
  expect(settingsSave.mock.lastCall).toEqual([{ soundVolume: 0.1, themeId: 'nord' }])
})

test('a failed load says why and leaves the defaults', async () => {
  const state = await openPage()
  fakeBridge({
    settingsLoad: () => Promise.reject(new Error('Нет доступа')),
  })
  await expect(state().load()).rejects.toThrow('Нет доступа')
  expect(state()).toMatchObject({ loaded: false, settings: defaults })
})
