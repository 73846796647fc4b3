// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { useAgentStatusStore } from '#pages/harness'
import { setHotkeyCapture } from '#pages/kit/hotkeys'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { type AppSettings, defaults } from '#shared/settings'
import type { AgentKind, Workspace } from '#shared/state'
import { type Hold, listenForHotkeys } from './hotkey-listener.ts'
import { bindingsOf, browserForwardCombos } from './hotkey-map.ts'
import { connectActions, type PushToTalk } from './neighbours.ts'
import { actionOffered, runAction, runHotkeyAction } from './runners.ts'

const statsRecord = vi.fn()
const ptyKill = vi.fn()

const workspace = (id: string, agents: AgentKind[] = [], more?: Partial<Workspace>): Workspace => ({
  id,
  name: id,
  root: `/${id}`,
  panes: agents.map((agent, place) => ({
    id: `${id}${place}`,
    title: agent,
    agent,
    geom: { x: 0, y: 0, w: 9, h: 9, z: 0 },
  })),
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})

const use = (workspaces: Workspace[], activeWorkspaceId = workspaces[0]?.id) =>
  useStore.setState({ loaded: true, workspaces, activeWorkspaceId, screen: 'workspace' })
const settings = (change: Partial<AppSettings> = {}) => ({ ...defaults, ...change })
const active = () => useStore.getState().workspaces.find(({ id }) => id === useStore.getState().activeWorkspaceId)

beforeEach(() => {
  globalThis.yelto = { statsRecord, ptyKill } as Yelto
  vi.clearAllMocks()
  location.hash = ''
  connectActions({ views: new Set(['settings', 'canvas']), pushToTalk: undefined })
  useChromeStore.setState({ mode: 'code', paletteOpen: false })
  useSettingsOpen.setState({ open: false, peek: false })
  useSettingsStore.setState({ settings: settings(), loaded: true })
  useAgentStatusStore.setState({ statuses: {} })
})

test.each([
  ['pane-next', 'a2', 'a0'],
  ['pane-prev', 'a0', 'a2'],
  ['pane-next', 'gone', 'a1'],
  ['pane-prev', 'gone', 'a2'],
])('%s from %s leads to %s', (action, from, to) => {
  use([workspace('a', ['claude', 'shell', 'codex'], { activePaneId: from })])
  runAction(action)
  expect(active()?.activePaneId).toBe(to)
})

test('stepping through workspaces leaves archived ones out, and another screen', () => {
  use([workspace('a'), workspace('b', [], { archived: true }), workspace('c')])
  useStore.setState({ screen: 'canvas' })
  runAction('ws-next')
  expect(useStore.getState()).toMatchObject({ activeWorkspaceId: 'c', screen: 'workspace' })
  runAction('ws-next')
  expect(active()?.id).toBe('a')
})

test('a pane that the user does not see is never closed', () => {
  use([workspace('a', ['claude'])])
  useSettingsOpen.setState({ open: true })
  runAction('pane-close')
  useSettingsOpen.setState({ open: false })
  useStore.setState({ screen: 'canvas' })
  runAction('pane-close')
  expect(ptyKill).not.toHaveBeenCalled()
  useStore.setState({ screen: 'workspace' })
  runAction('pane-close')
  expect(ptyKill).toHaveBeenCalledWith('a0')
  expect(active()?.panes).toEqual([])
})

test('to the pane that has waited longest; to the palette when none waits', () => {
  use([workspace('a', ['claude', 'codex']), workspace('b', ['claude'])])
  const waits = (paneId: string, ts: number) => ({ [paneId]: { paneId, status: 'waiting' as const, ts } })
  useAgentStatusStore.setState({ statuses: { ...waits('a1', 30), ...waits('b0', 10) } })
  runAction('attention')
  expect(active()).toMatchObject({ id: 'b', activePaneId: 'b0' })
  useAgentStatusStore.setState({ statuses: {} })
  runAction('attention')
  expect(useChromeStore.getState().paletteOpen).toBe(true)
})

test('the font stays within its bounds, and the action counts as run', () => {
  useSettingsStore.setState({ settings: settings({ fontSize: 32 }) })
  runHotkeyAction('font-bigger')
  expect(useSettingsStore.getState().settings.fontSize).toBe(32)
  expect(statsRecord).toHaveBeenCalledWith('hotkey_used', { id: 'font-bigger' })
  runAction('font-reset')
  expect(useSettingsStore.getState().settings.fontSize).toBe(13)
})

test('a window of one workspace refuses what belongs to the main one, and nothing leads to a missing view', () => {
  expect([actionOffered('library'), actionOffered('canvas'), runAction('library'), runAction('nope')]).toEqual([
    false,
    true,
    false,
    false,
  ])
  location.hash = 'popout=a'
  runHotkeyAction('settings')
  expect(useSettingsOpen.getState().open).toBe(false)
  expect(statsRecord).not.toHaveBeenCalled()
})

// ── Keys ──

function listen(change: Partial<AppSettings> = {}, hold: Hold = { active: false }) {
  const { pushToTalkMode } = settings(change)
  return listenForHotkeys(bindingsOf(settings(change), false), pushToTalkMode, hold)
}

function press(init: KeyboardEventInit, target: EventTarget = document.body, type = 'keydown') {
  const event = new KeyboardEvent(type, { bubbles: true, cancelable: true, ...init })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

const CTRL_K = { code: 'KeyK', key: 'л', ctrlKey: true }

test('keys count by their place: a Russian layout opens the palette, once a press', () => {
  const end = listen()
  expect(press(CTRL_K)).toBe(true)
  expect(useChromeStore.getState().paletteOpen).toBe(true)
  expect(press({ ...CTRL_K, repeat: true })).toBe(true)
  expect(useChromeStore.getState().paletteOpen).toBe(true)
  end()
  expect(press(CTRL_K)).toBe(false)
})

test.each([
  ['an empty combination', { hotkeys: { palette: '' } }],
  ['hotkeys switched off', { hotkeysEnabled: false }],
])('%s leaves the key to the page', (_, change) => {
  const end = listen(change)
  expect(press(CTRL_K)).toBe(false)
  expect(useChromeStore.getState().paletteOpen).toBe(false)
  end()
})

test('while a combination is recorded, none runs', () => {
  const end = listen()
  setHotkeyCapture(true)
  expect(press(CTRL_K)).toBe(false)
  setHotkeyCapture(false)
  end()
})

test('a letter belongs to the field with the focus, a function key does not', () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  const end = listen({ hotkeys: { palette: 'P', theme: 'F6' } })
  expect(press({ code: 'KeyP', key: 'p' }, field)).toBe(false)
  expect(press({ code: 'KeyP', key: 'p' })).toBe(true)
  expect(press({ code: 'F6', key: 'F6' }, field)).toBe(true)
  end()
})

test('an action that is not there keeps no combination from another', () => {
  const { map } = bindingsOf(settings({ hotkeys: { theme: 'Ctrl+Alt+L' } }), false)
  expect(map.get('Ctrl+Alt+L')?.id).toBe('theme')
})

test('push-to-talk is held until any part of it is let go, or the window loses the focus', () => {
  const ptt = { press: vi.fn(), release: vi.fn(), cancel: vi.fn(), busy: () => true }
  connectActions({ pushToTalk: ptt as unknown as PushToTalk })
  const end = listen({ hotkeys: { 'voice-ptt': 'Ctrl+Alt+F9' } })
  const down = { code: 'F9', key: 'F9', ctrlKey: true, altKey: true }
  press(down)
  press({ code: 'KeyX', key: 'x', ctrlKey: true, altKey: true }, document.body, 'keyup')
  expect(ptt.release).not.toHaveBeenCalled()
  press({ code: 'AltLeft', key: 'Alt', ctrlKey: true }, document.body, 'keyup')
  expect(ptt.release).toHaveBeenCalledOnce()
  press(down)
  dispatchEvent(new Event('blur'))
  expect(ptt.release).toHaveBeenCalledTimes(2)
  expect(press({ code: 'Escape', key: 'Escape' })).toBe(true)
  expect(ptt.cancel).toHaveBeenCalledOnce()
  end()
})

test('web pages give back only combinations that they can spare', () => {
  connectActions({ views: new Set(['global-agent']) })
  const combos = browserForwardCombos({ ...bindingsOf(settings(), false), ptt: 'Ctrl+Alt+Space' })
  expect(combos).toEqual(expect.arrayContaining(['Ctrl+Alt+C', 'Ctrl+Shift+K', 'Ctrl+Alt+Space']))
  expect(combos.some((combo) => ['Ctrl+K', 'Ctrl+=', 'Ctrl+PageDown'].includes(combo))).toBe(false)
})
