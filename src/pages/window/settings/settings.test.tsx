// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { ConfirmButton, lazyView, NumInput, Picker } from '#pages/kit/ui'
import { renderPage } from '#pages/kit/ui/testing'
import { openSettings, useSettingsOpen } from '#pages/model/modes'
import type { SettingsPageProps } from '#pages/model/parts'
import { withParts } from '#pages/model/parts/testing'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import type { NetSnapshot } from '#shared/programs/network'
import { type AppSettings, defaults, type SettingsChange } from '#shared/programs/settings'
import { AboutPage } from './about-page.tsx'
import { AgentsPage } from './agents-page.tsx'
import { QuickBarGroup } from './appearance/quick-bar-group.tsx'
import { HotkeysPage } from './hotkeys/hotkeys-page.tsx'
import { firstAgent } from './onboarding/use-first-project.ts'
import { settingsPart } from './part.ts'
import { SettingsView } from './settings-view.tsx'
import { ClaudeConfigGroup } from './terminal/claude-config.tsx'

const settingsSave = vi.fn(async (change: SettingsChange) => Object.assign({}, defaults, change))
const use = (change: Partial<AppSettings> = {}) =>
  useSettingsStore.setState({ settings: { ...defaults, ...change }, loaded: true, saveError: null })
const settings = () => useSettingsStore.getState().settings

beforeEach(() => {
  fakeBridge({ settingsSave })
  use()
})

afterEach(async () => {
  // The answer to a delayed save would replace the settings of the next test.
  await useSettingsStore.getState().flush()
  vi.useRealTimers()
})

const find = <T extends HTMLElement>(selector: string) => document.querySelector<T>(selector)!
const button = (name: string) =>
  [...document.querySelectorAll('button')].find(
    (one) => one.textContent === name || one.getAttribute('aria-label')?.startsWith(name),
  )!
const click = (name: string) => act(async () => button(name).click())
const press = (init: KeyboardEventInit) =>
  act(async () => {
    const event = new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init })
    document.activeElement?.dispatchEvent(event)
  })

function type(field: HTMLInputElement, text: string) {
  return act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
}

test('what stands in a field counts when the settings close around it', async () => {
  const left = vi.fn()
  openSettings('voice')
  await renderPage(withParts(<SettingsView />, { settingsPages: { voice: () => <input onBlur={left} /> } }))
  await act(async () => find('input').focus())
  await press({ key: 'Escape' })
  expect(left).toHaveBeenCalledOnce()
})

test('what cannot be undone takes two clicks within four seconds', async () => {
  vi.useFakeTimers()
  const onConfirm = vi.fn()
  await renderPage(<ConfirmButton label="Стереть" confirmLabel="Точно?" onConfirm={onConfirm} />)
  await click('Стереть')
  await act(async () => vi.advanceTimersByTime(4000))
  await click('Стереть')
  await act(async () => button('Точно?').focus())
  await act(async () => button('Точно?').blur())
  expect(onConfirm).not.toHaveBeenCalled()
  await click('Стереть')
  await click('Точно?')
  expect(onConfirm).toHaveBeenCalledOnce()
  expect(button('Стереть')).toBeDefined()
})

test.each([
  ['5000', 32],
  ['1', 8],
  ['14.6', 15],
  ['', undefined],
  ['13', undefined],
])('a number typed as "%s" is reported as %s', async (typed, reported) => {
  const onCommit = vi.fn()
  await renderPage(<NumInput label="Шрифт" value={13} min={8} max={32} onCommit={onCommit} />)
  await type(find('input'), typed)
  expect(onCommit).not.toHaveBeenCalled()
  await act(async () => find('input').dispatchEvent(new Event('change')))
  expect(onCommit.mock.calls).toEqual(reported === undefined ? [] : [[reported]])
  expect(find<HTMLInputElement>('input').value).toBe('13')
})

test('a typed number survives the page closing around it', async () => {
  const onCommit = vi.fn()
  await renderPage(<NumInput label="Шрифт" value={13} min={8} max={32} onCommit={onCommit} />)
  await type(find('input'), '20')
  await renderPage(null)
  expect(onCommit).toHaveBeenCalledWith(20)
})

test('who scrolls the page over a number does not turn it', async () => {
  await renderPage(<NumInput label="Шрифт" value={13} min={8} max={32} onCommit={() => {}} />)
  await act(async () => find('input').focus())
  await act(async () => find('input').dispatchEvent(new WheelEvent('wheel', { bubbles: true })))
  // The browser turns only the number that has the focus.
  expect(document.activeElement).toBe(document.body)
})

test('a stored value that the list lacks stays in it', async () => {
  await renderPage(
    <Picker label="Модель" value="claude-next" options={[{ value: 'opus', label: 'Opus' }]} onChange={() => {}} />,
  )
  expect([...find<HTMLSelectElement>('select').options].map(({ text }) => text)).toEqual(['claude-next', 'Opus'])
})

// ── The screen ──

test('Escape saves and closes; unsaved settings keep the screen open', async () => {
  // The change is also saved by itself a moment later, on a busy machine before the key.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  openSettings('terminal')
  await renderPage(withParts(<SettingsView />, settingsPart))
  expect(document.activeElement).toBe(find('.settings'))
  await act(async () => useSettingsStore.getState().update({ fontSize: 20 }))
  settingsSave.mockRejectedValueOnce(new Error('Диск полон'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await press({ key: 'Escape' })
  expect(useSettingsOpen.getState().open).toBe(true)
  expect(useSettingsStore.getState().saveError).toBe('Настройки не сохранены. Диск полон')
  await press({ key: 'Escape' })
  expect(useSettingsOpen.getState().open).toBe(false)
  expect(settingsSave).toHaveBeenLastCalledWith({ fontSize: 20 })
})

test('the first visit to the appearance moves the screen aside, and Escape beside it is not its own', async () => {
  vi.stubGlobal('innerWidth', 1440)
  openSettings('terminal')
  await renderPage(withParts(<SettingsView />, settingsPart))
  await act(async () => useSettingsOpen.getState().setSection('appearance'))
  expect(useSettingsOpen.getState().peek).toBe(true)
  await act(async () => find('.settings').blur())
  await press({ key: 'Escape' })
  expect(useSettingsOpen.getState().open).toBe(true)
  await act(async () => useSettingsOpen.getState().setPeek(false))
  await act(async () => useSettingsOpen.getState().setSection('terminal'))
  await act(async () => useSettingsOpen.getState().setSection('appearance'))
  expect(useSettingsOpen.getState().peek).toBe(false)
})

test('a page that fails leaves the other sections and Escape working', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const terminal = lazyView<SettingsPageProps>(() => Promise.reject(new Error('нет файла')))
  openSettings('terminal')
  await renderPage(withParts(<SettingsView />, { settingsPages: { terminal, about: () => <p>версия</p> } }))
  expect(find('.settings [role=alert]').textContent).toContain('Не удалось загрузить')
  await act(async () => useSettingsOpen.getState().setSection('about'))
  expect(find('.settings-body').textContent).toBe('версия')
  await press({ key: 'Escape' })
  expect(useSettingsOpen.getState().open).toBe(false)
})

// ── Pages ──

test('a recorded combination names its clash, Backspace switches off, reset brings back', async () => {
  await renderPage(<HotkeysPage />)
  const record = async (init: KeyboardEventInit) => {
    await click('Новый Codex: ')
    await press(init)
  }
  await record({ key: 'Shift', code: 'ShiftLeft', shiftKey: true })
  await press({ key: 'с', code: 'KeyC', ctrlKey: true, altKey: true })
  expect(settings().hotkeys).toEqual({ 'new-codex': 'Ctrl+Alt+C' })
  const clashes = [...document.querySelectorAll('.hotkey-row .settings-fail')].map(({ textContent }) => textContent)
  expect(clashes).toEqual([
    'Та же комбинация у «Новый Codex» — сработает только одно действие.',
    'Та же комбинация у «Новый Claude» — сработает только одно действие.',
  ])
  await record({ key: 'Enter', code: 'Enter', repeat: true })
  await press({ key: 'Backspace' })
  expect(settings().hotkeys).toEqual({ 'new-codex': '' })
  await click('Вернуть комбинацию по умолчанию')
  // Who only wants to go on has not chosen the key that leads there.
  await record({ key: 'Tab', code: 'Tab' })
  await press({ key: 'k', code: 'KeyK', ctrlKey: true })
  expect(settings().hotkeys).toEqual({})
})

test('buttons of the quick bar change places and go; an action of another version stays', async () => {
  use({ quickBarItems: ['add-claude', 'folder', 'of-tomorrow'] })
  await renderPage(<QuickBarGroup />)
  await click('Ниже')
  expect(settings().quickBarItems).toEqual(['folder', 'add-claude', 'of-tomorrow'])
  await click('Убрать из панели')
  expect(settings().quickBarItems).toEqual(['add-claude', 'of-tomorrow'])
})

test('who lets conversations move by themselves reads that none does so to the Claude account he has added', async () => {
  const accounts = [{ provider: 'claude', builtin: true }, { provider: 'codex' }]
  const snapshot = (more: object[]) => ({ accounts: [...accounts, ...more] }) as unknown as NetSnapshot
  const isTold = () => document.body.textContent.includes('В добавленный аккаунт Claude беседа сама не перейдёт')
  const { emit } = fakeBridge({ netSnapshot: async () => snapshot([]), claudeConfigLoad: async () => config })
  use({ limitFallbackMode: 'auto' })
  await renderPage(<AgentsPage />)
  expect(isTold()).toBe(false)
  await act(async () => emit('onNetChanged', snapshot([{ provider: 'claude' }])))
  expect(isTold()).toBe(true)
  await act(async () => use({ limitFallbackMode: 'ask' }))
  expect(isTold()).toBe(false)
})

const config = { exists: true, path: '/c.json', model: 'opus', permissionMode: '', effortLevel: '', theme: '' }

function choose(label: string, value: string) {
  return act(async () => {
    const select = find<HTMLSelectElement>(`select[aria-label="${label}"]`)
    select.value = value
    select.dispatchEvent(new Event('change', { bubbles: true }))
  })
}

test('of two quick changes to the file of Claude Code, the newer answer shows', async () => {
  const answers: ((saved: typeof config) => void)[] = []
  const claudeConfigSave = vi.fn(() => new Promise<typeof config>((resolve) => answers.push(resolve)))
  fakeBridge({ claudeConfigLoad: async () => config, claudeConfigSave })
  await renderPage(<ClaudeConfigGroup />)
  await choose('Модель', 'haiku')
  await choose('Модель', 'sonnet')
  await act(async () => answers[0]?.({ ...config, model: 'haiku' }))
  expect(find<HTMLSelectElement>('select').value).toBe('sonnet')
  expect(document.body.textContent).toContain('Сохраняю…')
  await act(async () => answers[1]?.({ ...config, model: 'sonnet' }))
  expect(document.body.textContent).toContain('Пишем в /c.json')
})

test('a change that was not written says why and shows the file again', async () => {
  const claudeConfigSave = () => Promise.reject(new Error('ошибка JSON'))
  fakeBridge({ claudeConfigLoad: async () => config, claudeConfigSave })
  await renderPage(<ClaudeConfigGroup />)
  await choose('Модель', 'haiku')
  expect(find('[role=alert]').textContent).toBe('Не сохранилось: ошибка JSON')
  expect(find<HTMLSelectElement>('select').value).toBe('opus')
})

// ── First project ──

test('the first agent is one that is installed', () => {
  const found = (name: string) => ({ name, label: name, found: true, required: false })
  expect(firstAgent([found('git'), found('codex')])).toBe('codex')
  expect(firstAgent([found('opencode')])).toBe('opencode')
  expect(firstAgent([found('git')])).toBeUndefined()
})

test('a missing program comes with its install line, until another look finds it', async () => {
  const codex = { name: 'codex', label: 'Codex', required: false }
  const depsCheck = vi.fn(async () => [{ ...codex, found: true, version: '1.2.0' }])
  depsCheck.mockResolvedValueOnce([{ ...codex, found: false, install: { command: 'install codex' } }] as never)
  fakeBridge({ depsCheck, appVersion: async () => '1.0.0' })
  await renderPage(<AboutPage onSection={() => {}} onClose={() => {}} />)
  const programs = () => find('.settings-programs').textContent
  expect(programs()).toBe('Codexне найденinstall codex')
  await click('Проверить снова')
  expect(programs()).toBe('Codexv1.2.0')
})

test('who has never used a terminal installs Git by a button', async () => {
  const install = { command: 'install git' }
  const paneSubmit = vi.fn(async () => ({ ok: true as const }))
  fakeBridge({
    settingsSave,
    paneSubmit,
    depsCheck: async () => [{ name: 'git', label: 'Git', required: true, found: false, install }],
    appVersion: async () => '1.0.0',
  })
  const id = useStore.getState().createWorkspace({ name: 'shop', root: '/shop', panes: [] })
  useStore.getState().setActiveWorkspace(id)
  await renderPage(<AboutPage onSection={() => {}} onClose={() => {}} />)
  await click('Установить')
  const [pane] = useStore.getState().workspaces.find((one) => one.id === id)?.panes ?? []
  expect(paneSubmit).toHaveBeenCalledWith(pane?.id, 'install git', true)
})
