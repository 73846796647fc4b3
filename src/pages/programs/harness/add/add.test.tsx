// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { enterHome, runCommand } from '#pages/kit/keyboard'
import { renderPage } from '#pages/kit/ui/testing'
import { useCommunityDock } from '#pages/model/community'
import { withParts } from '#pages/model/parts/testing'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { PaneAddButton } from './add-buttons.tsx'
import { openPane } from './open-panes.ts'

// A counted action is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const initial = useStore.getState()
const statsRecord = vi.fn()

const workspace: Workspace = {
  id: 'w',
  name: 'Проект',
  root: '/work',
  panes: [],
  layout: null,
  createdAt: 1,
  updatedAt: 1,
}

function Header() {
  const shown = useWorkspace('w')
  return shown && <PaneAddButton workspace={shown} />
}

const kinds = () => useStore.getState().workspaces[0]?.panes.map(({ agent }) => agent)
const entry = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].find((each) =>
    each.lastElementChild?.textContent?.startsWith(name),
  )
const open = () => act(async () => document.querySelector<HTMLElement>('[aria-label="Новая панель"]')?.click())

async function choose(name: string) {
  await open()
  await act(async () => entry(name)?.click())
  expect(document.querySelector('[role="menu"]')).toBeNull()
}

beforeEach(async () => {
  fakeBridge({ statsRecord })
  useStore.setState({ ...initial, workspaces: [workspace] }, true)
  await renderPage(withParts(<Header />, { paneBodies: { browser: () => null, phone: () => null } }))
})

afterEach(() => {
  vi.clearAllMocks()
})

test('what a workspace has once comes forward instead of coming twice', async () => {
  for (const name of ['Терминал', 'Браузер', 'Телефон', 'Терминал', 'Браузер', 'Телефон']) await choose(name)
  expect(kinds()).toEqual(['shell', 'browser', 'phone', 'shell'])
  expect(statsRecord.mock.calls.filter(([name]) => /^(?:phone|browser)_pane/.test(name))).toEqual([
    ['browser_pane_added', { mode: 'workspace' }],
    ['phone_pane_added', {}],
  ])
  const [, browser, phone] = useStore.getState().workspaces[0]!.panes
  expect(browser?.title).toBe('Браузер')
  expect(useStore.getState().workspaces[0]?.activePaneId).toBe(phone?.id)
})

test('the hotkey of a pane that is there gives it the keyboard, also from a field beside the panes', async () => {
  await choose('Телефон')
  const focus = vi.fn()
  const leave = enterHome({ paneId: useStore.getState().workspaces[0]?.activePaneId ?? '', focus })
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  focus.mockClear()
  runCommand(() => openPane(workspace, 'phone'))
  expect([document.activeElement === field, focus.mock.calls.length]).toEqual([false, 1])
  field.remove()
  leave()
})

test('a pane for a workspace in a window of its own is shown there', async () => {
  const raiseWorkspace = vi.fn()
  fakeBridge({ statsRecord, raiseWorkspace })
  await act(async () => useStore.getState().setPoppedOut(['w']))
  for (const name of ['Терминал', 'Браузер', 'Браузер']) await choose(name)
  expect([kinds(), raiseWorkspace.mock.calls]).toEqual([
    ['shell', 'browser'],
    [['w'], ['w'], ['w']],
  ])
})

test('the pinned community is expanded; unpinned, it is a pane of the workspace', async () => {
  const { pin, collapse } = useCommunityDock.getState()
  pin(true)
  await renderPage(withParts(<Header />, { paneBodies: { community: () => null } }))
  collapse(true)
  await choose('Чат и игры')
  expect([useCommunityDock.getState().collapsed, kinds()]).toEqual([false, []])
  pin(false)
  for (const name of ['Чат и игры', 'Чат и игры']) await choose(name)
  expect(kinds()).toEqual(['community'])
})

test('a press beside the menu only closes it, unless the control below asks for more', async () => {
  const below = document.createElement('button')
  const onClick = vi.fn()
  below.addEventListener('click', onClick)
  document.body.append(below)
  document.elementsFromPoint = () => [document.querySelector('[data-menu-backdrop]')!, below]
  const pressBeside = async () => {
    await open()
    await act(async () => document.querySelector<HTMLElement>('[data-menu-backdrop]')?.click())
    await act(async () => vi.advanceTimersByTime(0))
    expect(document.querySelector('[role="menu"]')).toBeNull()
  }
  await pressBeside()
  expect(onClick).not.toHaveBeenCalled()
  below.dataset.forwardClick = ''
  await pressBeside()
  expect(onClick).toHaveBeenCalledTimes(1)
})

test('agents need a folder to work in', async () => {
  await act(async () => useStore.setState({ workspaces: [{ ...workspace, root: '' }] }))
  await open()
  expect(
    ['Claude', 'Codex', 'OpenCode', 'Терминал'].map((name) => (entry(name) as HTMLButtonElement).disabled),
  ).toEqual([true, true, true, false])
})
