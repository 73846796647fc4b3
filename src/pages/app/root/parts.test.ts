// @vitest-environment happy-dom

import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { HOTKEY_ACTIONS } from '#pages/kit/hotkeys'
import { tellUser } from '#pages/kit/ui'
import { QUICK_ACTIONS, quickWorkspaceAction, runAction, runHotkeyAction } from '#pages/model/actions'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { joinParts } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { type AppSettings, defaults } from '#shared/programs/settings'
import type { PaneKind, Workspace } from '#shared/window/state'

import { PARTS } from './parts.ts'

// A changed setting is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const page = joinParts(PARTS)
const statsRecord = vi.fn()
const ptyKill = vi.fn()

const workspace = (id: string, agents: PaneKind[] = [], more?: Partial<Workspace>): Workspace => ({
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
  fakeBridge({ statsRecord, ptyKill })
  vi.clearAllMocks()
  location.hash = ''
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
] as const)('%s from %s leads to %s', (action, from, to) => {
  use([workspace('a', ['claude', 'shell', 'codex'], { activePaneId: from })])
  runAction(page, action)
  expect(active()?.activePaneId).toBe(to)
})

test('stepping through workspaces leaves archived ones out, and another screen', () => {
  use([workspace('a'), workspace('b', [], { archived: true }), workspace('c')])
  useStore.setState({ screen: 'canvas' })
  runAction(page, 'ws-next')
  expect(useStore.getState()).toMatchObject({ activeWorkspaceId: 'c', screen: 'workspace' })
  runAction(page, 'ws-next')
  expect(active()?.id).toBe('a')
})

test('a pane that the user does not see is never closed', async () => {
  use([workspace('a', ['claude'])])
  await act(async () => void tellUser('Готово'))
  runAction(page, 'pane-close')
  await act(async () => document.querySelector<HTMLElement>('[role=alertdialog] button')!.click())
  useSettingsOpen.setState({ open: true })
  runAction(page, 'pane-close')
  useSettingsOpen.setState({ open: false })
  useStore.setState({ screen: 'canvas' })
  runAction(page, 'pane-close')
  useStore.setState({ screen: 'workspace', poppedOut: ['a'] })
  // First it is looked what runs in the pane.
  await act(async () => void runAction(page, 'pane-close'))
  expect(ptyKill).not.toHaveBeenCalled()
  useStore.setState({ poppedOut: [] })
  await act(async () => void runAction(page, 'pane-close'))
  expect(ptyKill).toHaveBeenCalledWith('a0')
  expect(active()?.panes).toEqual([])
})

test('to the pane that has asked longest, past those at their limit; to the palette when none waits', () => {
  use([workspace('a', ['claude', 'codex']), workspace('b', ['claude'])])
  const waits = (paneId: string, ts: number, error?: string) => ({
    [paneId]: { paneId, status: 'waiting' as const, event: 'Notification', ts, error },
  })
  const limited = waits('a0', 5, 'Кончился лимит подписки')
  useAgentStatusStore.setState({ statuses: { ...limited, ...waits('a1', 30), ...waits('b0', 10) } })
  runAction(page, 'attention')
  expect(active()).toMatchObject({ id: 'b', activePaneId: 'b0' })
  const plans = { a0: 'Продолжу сам в 18:00' }
  useAgentStatusStore.setState({ statuses: { ...limited, ...waits('b0', 40, 'Проблема с оплатой аккаунта') }, plans })
  runAction(page, 'attention')
  expect(active()).toMatchObject({ id: 'b', activePaneId: 'b0' })
  useAgentStatusStore.setState({ statuses: limited })
  runAction(page, 'attention')
  expect(active()).toMatchObject({ id: 'a', activePaneId: 'a0' })
  useAgentStatusStore.setState({ statuses: {}, plans: {} })
  runAction(page, 'attention')
  expect(useChromeStore.getState().paletteOpen).toBe(true)
})

test('the font stays within its bounds, and the action counts as run', () => {
  useSettingsStore.setState({ settings: settings({ fontSize: 32 }) })
  runHotkeyAction(page, 'font-bigger')
  expect(useSettingsStore.getState().settings.fontSize).toBe(32)
  expect(statsRecord).toHaveBeenCalledWith('hotkey_used', { id: 'font-bigger' })
  runAction(page, 'font-reset')
  expect(useSettingsStore.getState().settings.fontSize).toBe(13)
})

test('every key, button and menu entry for an action has one that runs', () => {
  const runs = HOTKEY_ACTIONS.filter(({ kind }) => !kind).map(({ id }) => id)
  expect(Object.keys(page.actions).sort()).toEqual([...runs, 'sound', 'background', 'command'].sort())
  const ran: string[] = []
  const listed = Object.keys(page.actions).map((id) => [id, () => ran.push(id)])
  for (const { id } of QUICK_ACTIONS) quickWorkspaceAction({ ...page, actions: Object.fromEntries(listed) }, id)
  expect(useSettingsOpen.getState()).toMatchObject({ open: true, section: 'appearance' })
  expect(ran).toHaveLength(QUICK_ACTIONS.length - 1)
})

test('a window of one workspace refuses what belongs to the main one', () => {
  location.hash = 'popout=a'
  runHotkeyAction(page, 'settings')
  expect(useSettingsOpen.getState().open).toBe(false)
  expect(statsRecord).not.toHaveBeenCalled()
})

test('a quick action counts for the title bar; run by itself it does not', () => {
  use([workspace('a')])
  runAction(page, 'new-shell')
  quickWorkspaceAction(page, 'add-shell')
  expect(active()?.panes).toHaveLength(2)
  expect(useSettingsStore.getState().settings.quickBarCounts).toEqual({ 'add-shell': 1 })
})

test('of two parts with the same key, neither replaces the other', () => {
  const second = { paneMenu: { sound: { order: 1, items: () => [] } } }
  expect(() => joinParts([...PARTS, second])).toThrow('paneMenu.sound')
})
