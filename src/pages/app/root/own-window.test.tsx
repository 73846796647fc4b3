// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import type { ReactNode } from 'react'
import { beforeEach, expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { press, renderPage } from '#pages/kit/ui/testing'
import { runAction } from '#pages/model/actions'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { type ActionId, joinParts, PageContext } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { TitleBar } from '#pages/window/workspaces'
import { defaults } from '#shared/programs/settings'
import type { PaneKind, Workspace } from '#shared/window/state'
import { PARTS } from './parts.ts'

const page = joinParts(PARTS)

/** What each action does in the window of a single workspace. */
const EFFECTS: Record<ActionId, string> = {
  'new-claude': 'workspace a',
  'new-codex': 'workspace a',
  'new-opencode': 'workspace a',
  'new-shell': 'workspace a',
  'new-browser': 'workspace a',
  'new-phone': 'workspace a',
  worktree: 'wsModal',
  'pane-next': 'workspace a',
  'pane-prev': 'workspace a',
  'pane-max': 'workspace a',
  'pane-close': 'workspace a, ptyKill, scrollbackDelete',
  layout: 'workspace a',
  'layout-tile': 'workspace a',
  'new-workspace': 'main window only',
  'ws-next': 'main window only',
  'ws-prev': 'main window only',
  popout: 'dockWorkspace',
  folder: 'openPath',
  'mode-agent': 'main window only',
  'mode-code': 'main window only',
  'mode-chat': 'main window only',
  sidebar: 'main window only',
  palette: 'paletteOpen',
  'command-bar': 'yelt',
  attention: 'paletteOpen',
  'return-screen': 'returnInfo',
  dashboard: 'main window only',
  canvas: 'main window only',
  library: 'main window only',
  memory: 'drawer',
  sessions: 'drawer, sessionLastList',
  usage: 'drawer',
  prompts: 'promptsOpen',
  settings: 'main window only',
  theme: 'themeId',
  'font-bigger': 'fontSize',
  'font-smaller': 'fontSize',
  'font-reset': 'fontSize',
  sound: 'wsModal',
  background: 'wsModal',
  command: 'yelt',
}

/** What such a window doesn't show: whatever changes it would seem to do nothing. */
const UNSEEN = /^(screen|activeWorkspaceId|mode|agentSurface|sidebarHidden|open|section|peek|workspace (?!a$).*)$/
/** Goes on around every action. */
const ALWAYS = ['workspaces', 'paneUsedAt', 'mainCanvas', 'quickBarCounts', 'saveState', 'statsRecord', 'markPaneFresh']

const showing = (id: string, ...agents: PaneKind[]): Workspace =>
  workspace(
    id,
    agents.map((agent, place) => pane(`${id}${place}`, { agent, geom: { x: 0, y: 0, w: 9, h: 9, z: 0 } })),
    { layoutMode: 'split' },
  )

const stateNow = () => ({
  ...useStore.getState(),
  ...useChromeStore.getState(),
  ...useSettingsOpen.getState(),
  ...useSettingsStore.getState().settings,
  yelt: document.querySelector('.yelt-dock') !== null,
  ...Object.fromEntries(useStore.getState().workspaces.map((one) => [`workspace ${one.id}`, one])),
})

/** What the action changes in the window, and what it asks of the main process. */
async function effectsOf(run: () => unknown): Promise<string[]> {
  const kept = JSON.stringify(localStorage)
  const asked: string[] = []
  const bridge = yelto
  globalThis.yelto = new Proxy(bridge, {
    get(members, name) {
      const member = Reflect.get(members, name)
      if (typeof member !== 'function') return member
      return (...values: unknown[]) => {
        asked.push(String(name))
        return member(...values)
      }
    },
  })
  const before: Record<string, unknown> = stateNow()
  await act(async () => void run())
  const after: Record<string, unknown> = stateNow()
  globalThis.yelto = bridge
  const changed = [...Object.keys(after).filter((key) => after[key] !== before[key]), ...new Set(asked)]
  const effects = changed.filter((name) => !ALWAYS.includes(name))
  return effects.length === 0 && JSON.stringify(localStorage) !== kept ? ['kept'] : effects
}

function openWindow(): void {
  useSettingsStore.setState({ settings: { ...defaults, fontSize: 15 }, loaded: true })
  useChromeStore.setState({ paletteOpen: false, promptsOpen: false, wsModal: null, drawer: null, returnInfo: null })
  const workspaces = [showing('a', 'shell', 'claude'), showing('b', 'shell')]
  useStore.setState({ loaded: true, workspaces, poppedOut: ['a'], activeWorkspaceId: undefined, screen: 'workspace' })
}

beforeEach(() => {
  location.hash = '#popout=a'
  fakeBridge({
    saveState: async () => undefined,
    statsRecord() {},
    popoutWorkspace: async () => true,
    dockWorkspace: async () => true,
    settingsSave: async () => defaults,
    enginesDetect: async () => [],
  })
  openWindow()
})

test.each(Object.entries(EFFECTS))('%s in a window of its own: %s', async (id, effects) => {
  const { yelt } = page.layers
  await renderPage(yelt && <yelt.View />)
  // The dock that another test has opened.
  await act(async () => document.querySelector<HTMLElement>('.yelt-dock [aria-label="Закрыть"]')?.click())
  let ran = false
  const found = await effectsOf(() => {
    ran = runAction(page, id as ActionId)
  })
  expect(ran ? found.join(', ') : 'main window only').toBe(effects)
})

/** Whatever is offered does something, and all of it where the user sees it. */
async function tryAll(view: ReactNode, open: () => Promise<Element[]>, close: () => Promise<unknown>) {
  await renderPage(<PageContext value={page}>{view}</PageContext>)
  const count = (await open()).length
  expect(count).toBeGreaterThan(10)
  const wrong: string[] = []
  for (let i = 0; i < count; i++) {
    await close()
    await act(async () => openWindow())
    const entry = (await open())[i] as HTMLElement
    const { textContent, ariaDisabled } = entry
    if (ariaDisabled) continue
    const effects = await effectsOf(() => entry.click())
    // The main window comes up for what is elsewhere.
    const unseen = effects.includes('notifyActivate') ? [] : effects.filter((name) => UNSEEN.test(name))
    if (unseen.length > 0 || effects.length === 0) wrong.push(`${textContent}: ${unseen}`)
  }
  expect(wrong).toEqual([])
}

test('the palette of a window of its own', async () => {
  const { palette } = page.layers
  await tryAll(
    palette && <palette.View />,
    async () => {
      await act(async () => useChromeStore.getState().openPalette())
      return screen.getAllByRole('option')
    },
    () => act(async () => useChromeStore.getState().closePalette()),
  )
})

const OwnTitleBar = () => <TitleBar popout={useWorkspace('a') ?? null} />

test('the menu of a workspace in a window of its own', async () => {
  const toggle = () => press('Действия воркспейса')
  const entries = () => [...document.querySelectorAll('[role^=menuitem]')]
  await tryAll(
    <OwnTitleBar />,
    async () => {
      if (entries().length === 0) await toggle()
      return entries()
    },
    async () => entries().length > 0 && toggle(),
  )
})
