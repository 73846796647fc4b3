// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MenuItem } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { Pane } from '#shared/state'
import { neighbours } from '../neighbours.ts'
import { respawners } from '../pane/registries.ts'
import { usePaneRuntimeStore } from '../pane/runtime-store.ts'
import { type AgentSetting, restart, setEffort, switchProgram } from './agent-actions.ts'
import { PROGRAMS } from './agent-label.ts'
import { copyBadge } from './copy-badge.tsx'
import { tunnelLabel, useNetStore } from './network.ts'
import { paneActions } from './pane-actions.tsx'
import { SoundPicker } from './sound-picker.tsx'

vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)

const claude: Pane = { id: 'p', title: 'Вход', agent: 'claude', agentSessionId: 's' }
const bridge = {
  ptyInput: vi.fn(),
  ptyInputEmpty: vi.fn(async (): Promise<boolean | null> => true),
  ptyHas: vi.fn(async () => true),
  soundsList: vi.fn(async () => [{ id: 'own', name: 'Гонг' }]),
  soundsDelete: vi.fn(async () => {}),
  netSnapshot: vi.fn(),
}

const openWorkspace = (pane: Pane): void =>
  useStore.setState({
    workspaces: [{ id: 'w', name: 'w', root: '/work', panes: [pane], layout: null, createdAt: 0, updatedAt: 0 }],
  })
const paneNow = (): Pane | undefined => useStore.getState().workspaces[0]?.panes[0]

beforeEach(() => {
  vi.clearAllMocks()
  Object.assign(globalThis, { yelto: bridge })
  openWorkspace(claude)
  Object.assign(neighbours, {
    hasBrowser: () => true,
    sounds: {
      builtin: [{ id: 'ding', name: 'Динь' }],
      playSound: vi.fn(),
      forgetCustomSound: vi.fn(),
      soundName: (choice?: string) => choice ?? 'наследует',
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  respawners.clear()
  document.body.replaceChildren()
})

const setting = (change: Partial<AgentSetting> = {}): AgentSetting => ({
  workspaceId: 'w',
  pane: claude,
  program: PROGRAMS[0]!,
  live: true,
  status: () => 'idle',
  ...change,
})

const RESTART = 'Усилия применятся после перезапуска — кнопка ниже.'

test.each([
  ['a live agent takes it as a command', {}, true, 'Усилия применены сразу — команда /effort ушла в агента.', true],
  ['an open question would be answered', { status: () => 'waiting' as const }, true, RESTART, false],
  ['a draft would be sent off', {}, false, RESTART, false],
  ['without a process', { live: undefined }, true, 'Сохранено: применится при следующем запуске панели.', false],
])('effort: %s', async (_, change, inputEmpty, note, sent) => {
  vi.useFakeTimers()
  bridge.ptyInputEmpty.mockResolvedValue(inputEmpty)
  usePaneRuntimeStore.getState().noteLaunch('p', {})
  expect(await setEffort(setting(change), 'high')).toBe(note)
  vi.advanceTimersByTime(350)
  expect(bridge.ptyInput.mock.calls.map(([, data]) => data)).toEqual(sent ? ['/effort high', '\r'] : [])
  expect(paneNow()?.effort).toBe('high')
  expect(usePaneRuntimeStore.getState().runtime.p?.effort).toBe(sent ? 'high' : undefined)
})

test('a question that appears behind the command gets no Enter', async () => {
  vi.useFakeTimers()
  let status: 'idle' | 'waiting' = 'idle'
  await setEffort(setting({ status: () => status }), 'high')
  status = 'waiting'
  vi.advanceTimersByTime(350)
  expect(bridge.ptyInput).toHaveBeenCalledOnce()
})

test('switching and restarting need the terminal in this window', async () => {
  const target = { provider: 'opencode', agent: 'custom' as const, customCommand: 'opencode' }
  const elsewhere = 'Этот терминал открыт в другом окне — перезапустите его там.'
  expect(switchProgram(setting(), target, { withoutHistory: true })).toBe(elsewhere)
  expect(paneNow()).toMatchObject({ agent: 'custom', customCommand: 'opencode', engineId: 'opencode' })
  const respawn = vi.fn()
  respawners.set('p', respawn)
  expect(await restart(setting())).toBe('')
  expect(respawn).toHaveBeenCalledOnce()
})

test('the menu of an agent pane offers its program, a browser beside it and its sound', () => {
  const labels = () => paneActions('w', paneNow()!).map((entry) => (entry as MenuItem).label)
  expect(labels()).toEqual(['Модель и усилия', 'Браузер рядом', 'Звук завершения'])
  const [, browser] = paneActions('w', claude) as MenuItem[]
  browser?.run()
  expect(labels()).toEqual(['Модель и усилия', 'Открыть браузер панели', 'Звук завершения'])
  openWorkspace({ ...claude, agent: 'shell' })
  expect(labels()).toEqual(['Звук завершения'])
  neighbours.sounds = undefined
  expect(labels()).toEqual([])
})

test('its entries tell what is set, and what still runs', () => {
  usePaneRuntimeStore.getState().noteLaunch('p', { effort: 'low' })
  const entries = paneActions('w', { ...claude, effort: 'high', sound: 'off' }) as MenuItem[]
  expect(entries.map(({ tooltip }) => tooltip)).toEqual([
    'Claude: модель авто, усилия high\n⚡ Сейчас запущено: low — примените перезапуском\nКлик — выбрать модель и усилия',
    'Открыть браузер рядом с этим терминалом',
    'Звук завершения: выключен для этой панели',
  ])
})

test('the popover says how the choices take effect', async () => {
  const [agent] = paneActions('w', claude) as MenuItem[]
  await act(async () => agent?.run())
  const popover = document.querySelector('.agent-popover')!
  expect(popover.textContent).toContain('модель — после перезапуска')
  expect(popover.textContent).toContain('↻ Перезапустить')
  // Nobody has connected the lists of models and the hand-over of conversations.
  expect([...popover.querySelectorAll('h3')]).toEqual([])
  await act(async () => popover.querySelector<HTMLElement>('[aria-label="Закрыть (Esc)"]')?.click())
  expect(popover.isConnected).toBe(false)
})

test('deleting the sound in use goes back to inheriting', async () => {
  const onChange = vi.fn()
  const root = createRoot(document.createElement('div'))
  await act(async () =>
    root.render(<SoundPicker target="Терминал" value="custom:own" onChange={onChange} onClose={() => {}} />),
  )
  expect([...document.querySelectorAll('[aria-pressed]')].map((row) => row.textContent)).toEqual([
    '○ Наследовать',
    '○ Без звука',
    '○ Динь',
    '● Гонг',
  ])
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Удалить звук из библиотеки"]')?.click())
  expect(onChange).toHaveBeenCalledWith(undefined)
  expect(neighbours.sounds?.forgetCustomSound).toHaveBeenCalledWith('own')
  await act(async () => root.unmount())
})

const NOW = 100 * 60_000
test.each([
  [{ phase: 'queued', position: 2 }, 'в очереди · 2'],
  [{ phase: 'released', inCopy: true, at: NOW - 29 * 60_000 }, 'выпущено ✓'],
  [{ phase: 'released', inCopy: true, at: NOW - 30 * 60_000 }, 'своя копия'],
  [{ phase: 'released' }, undefined],
])('the copy %o shows as %s', (copy, text) => {
  expect(copyBadge(copy, NOW)?.text).toBe(text)
})

test('a failed network snapshot is asked for again', async () => {
  bridge.netSnapshot.mockRejectedValueOnce(new Error('later'))
  await useNetStore.getState().load()
  expect(useNetStore.getState().loaded).toBe(false)
  bridge.netSnapshot.mockResolvedValue({ accounts: [], policy: { mode: 'system' }, tunnels: [] })
  await Promise.all([useNetStore.getState().load(), useNetStore.getState().load()])
  await useNetStore.getState().load()
  expect([useNetStore.getState().loaded, bridge.netSnapshot.mock.calls.length]).toEqual([true, 2])
})

test('a tunnel in words', () => {
  const tunnel = {
    proxyId: 'x',
    state: 'running',
    checkedAt: 1,
    reachable: true,
    latencyMs: 40,
    mode: 'direct',
  } as const
  expect(tunnelLabel(tunnel).text).toBe('работает · 40 мс · прямой режим')
  expect(tunnelLabel({ ...tunnel, reachable: false })).toEqual({ text: 'провайдер недоступен', color: 'fail' })
})
