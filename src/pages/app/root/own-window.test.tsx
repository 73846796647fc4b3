// @vitest-environment happy-dom

import { act, fireEvent } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import { runAction } from '#pages/model/actions'
import { leaf, row } from '#pages/model/layout/testing'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { type ActionId, joinParts, PageContext } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useStore, useWorkspace } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { Sidebar, TitleBar, WorkspaceView } from '#pages/window/workspaces'
import { defaults } from '#shared/programs/settings'
import type { PaneKind, Workspace } from '#shared/window/state'
import { Layers } from './layers.tsx'
import { PARTS } from './parts.ts'

// Changed settings are saved a moment later. On a busy machine that would fall into the action which is judged.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

const page = joinParts(PARTS)

const MAIN_ONLY = 'main window only'
/** What each action does in the window of a single workspace, and in the main window while that one has its own. */
const EFFECTS: Record<ActionId, string | [own: string, main: string]> = {
  'new-claude': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-codex': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-opencode': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-shell': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-browser': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-phone': ['workspace a', 'workspace a, raiseWorkspace'],
  worktree: 'wsModal',
  'pane-next': ['workspace a', 'workspace a, raiseWorkspace'],
  'pane-prev': ['workspace a', 'workspace a, raiseWorkspace'],
  'pane-max': ['workspace a', 'workspace a, raiseWorkspace'],
  'pane-close': ['workspace a, ptyJob, paneDraft, ptyKill, scrollbackDelete', 'raiseWorkspace'],
  layout: ['workspace a', 'workspace a, raiseWorkspace'],
  'layout-tile': ['workspace a', 'workspace a, raiseWorkspace'],
  'new-workspace': [MAIN_ONLY, 'activeWorkspaceId, workspace new'],
  'ws-next': [MAIN_ONLY, 'activeWorkspaceId'],
  'ws-prev': [MAIN_ONLY, 'activeWorkspaceId'],
  popout: ['dockWorkspace', 'popoutWorkspace'],
  folder: 'openPath',
  'mode-agent': [MAIN_ONLY, 'mode, uiMode'],
  'mode-code': [MAIN_ONLY, ''],
  'mode-chat': [MAIN_ONLY, 'mode, uiMode'],
  sidebar: [MAIN_ONLY, 'sidebarHidden'],
  palette: 'paletteOpen',
  'command-bar': ['yelt', 'screen'],
  attention: 'paletteOpen',
  'return-screen': 'returnInfo',
  dashboard: [MAIN_ONLY, 'screen'],
  canvas: [MAIN_ONLY, 'screen'],
  library: [MAIN_ONLY, 'screen'],
  memory: 'drawer',
  sessions: 'drawer, sessionLastList',
  usage: 'drawer',
  prompts: 'promptsOpen',
  settings: [MAIN_ONLY, 'open'],
  theme: 'themeId',
  'font-bigger': 'fontSize',
  'font-smaller': 'fontSize',
  'font-reset': 'fontSize',
  sound: 'wsModal',
  background: 'wsModal',
  command: 'yelt',
}

/** What the window of a single workspace doesn't show: whatever changes it there would seem to do nothing. */
const UNSEEN = /^(screen|activeWorkspaceId|mode|agentSurface|sidebarHidden|open|section|peek|workspace (?!a$).*)$/
/** Goes on around every action. */
const ALWAYS = ['workspaces', 'paneUsedAt', 'mainCanvas', 'quickBarCounts', 'saveState', 'statsRecord', 'markPaneFresh']

const showing = (id: string, ...agents: PaneKind[]): Workspace =>
  workspace(
    id,
    agents.map((agent, place) => pane(`${id}${place}`, { agent, geom: { x: 0, y: 0, w: 9, h: 9, z: 0 } })),
    {
      layoutMode: 'split',
      layout: row(
        'r',
        agents.map((_, place) => leaf(`${id}${place}`)),
      ),
    },
  )
const SETTINGS = { ...defaults, fontSize: 15 }
const WORKSPACES = [showing('a', 'shell', 'claude'), showing('b', 'shell')]
const POPPED_OUT = ['a']

const stateNow = () => ({
  ...useStore.getState(),
  ...useChromeStore.getState(),
  ...useSettingsOpen.getState(),
  ...useSettingsStore.getState().settings,
  yelt: document.querySelector('.yelt-dock') !== null,
  ...Object.fromEntries(
    useStore.getState().workspaces.map((one) => [`workspace ${'ab'.includes(one.id) ? one.id : 'new'}`, one]),
  ),
})

let asked: string[] = []

/** What the action changes in the window, and what it asks of the main process. */
async function effectsOf(run: () => unknown): Promise<string[]> {
  const kept = JSON.stringify(localStorage)
  const before: Record<string, unknown> = stateNow()
  asked = []
  await act(async () => void run())
  const after: Record<string, unknown> = stateNow()
  const changed = [...Object.keys(after).filter((key) => after[key] !== before[key]), ...new Set(asked)]
  const effects = changed.filter((name) => !ALWAYS.includes(name))
  return effects.length === 0 && JSON.stringify(localStorage) !== kept ? ['kept'] : effects
}

type Place = 'own' | 'main'

/** Workspace "a" has a window of its own; the main one shows in its place where it is. */
function openWindow(place: Place): void {
  location.hash = place === 'own' ? '#popout=a' : ''
  useSettingsStore.setState({ settings: SETTINGS, loaded: true })
  useSettingsOpen.setState({ open: false, peek: false })
  const closed = { paletteOpen: false, promptsOpen: false, wsModal: null, drawer: null, returnInfo: null }
  useChromeStore.setState({ mode: 'code', sidebarHidden: false, ...closed })
  const activeWorkspaceId = place === 'own' ? undefined : 'a'
  useStore.setState({
    loaded: true,
    screen: 'workspace',
    workspaces: WORKSPACES,
    poppedOut: POPPED_OUT,
    activeWorkspaceId,
  })
}

beforeEach(() => {
  fakeBridge({
    saveState: async () => undefined,
    statsRecord() {},
    popoutWorkspace: async () => true,
    raiseWorkspace() {},
    dockWorkspace: async () => true,
    settingsSave: async () => SETTINGS,
    enginesDetect: async () => [],
  })
  const bridge = yelto
  globalThis.yelto = new Proxy(bridge, {
    get(members, name) {
      const member = Reflect.get(members, name)
      if (typeof member !== 'function' || /^on[A-Z]/.test(String(name))) return member
      return (...values: unknown[]) => {
        asked.push(String(name))
        return member(...values)
      }
    },
  })
})

// The last change of a setting is saved a moment later.
afterEach(() => act(() => useSettingsStore.getState().flush()))

/** What was opened before stays open. */
const closeDock = () => document.querySelector<HTMLElement>('.yelt-dock [aria-label="Закрыть"]')?.click()

const PLACES = ['own', 'main'] as const

test.each(
  Object.entries(EFFECTS).flatMap(([id, effects]) =>
    PLACES.map((place, i) => [id, place, typeof effects === 'string' ? effects : effects[i]!] as const),
  ),
)('%s in the %s window: %s', async (id, place, effects) => {
  openWindow(place)
  const { yelt } = page.layers
  await renderPage(
    yelt && (
      <PageContext value={page}>
        <yelt.View />
      </PageContext>
    ),
  )
  await act(async () => closeDock())
  let ran = false
  const found = await effectsOf(() => {
    ran = runAction(page, id as ActionId)
  })
  expect(ran ? found.join(', ') : MAIN_ONLY).toBe(effects)
})

const OwnWindow = () => {
  const shown = useWorkspace('a')
  return (
    <>
      <TitleBar popout={shown ?? null} />
      {shown && <WorkspaceView workspace={shown} />}
    </>
  )
}
const MainWindow = () => (
  <>
    <TitleBar />
    <Sidebar />
  </>
)

const openPalette = () => useChromeStore.getState().openPalette()
const openReturn = () => useChromeStore.getState().openReturn({ since: 0, awayMs: 1, manual: true })

const controls = () => [...document.querySelectorAll<HTMLElement>('button, [role^=menuitem], [role=option]')]
const nameOf = (control: HTMLElement) => control.getAttribute('aria-label') ?? control.textContent

/** Presses all that the window offers, and all that comes up by that, each time in the window as it was at first. */
async function pressAll(place: Place, isSeen: (effects: string[], name: string) => boolean): Promise<string[]> {
  const unseen: string[] = []
  async function judge(name: string, press: () => unknown) {
    const effects = await effectsOf(press)
    if (!isSeen(effects, name)) unseen.push(`${name}: ${effects}`)
    return effects
  }
  const reset = async () => {
    localStorage.clear()
    await act(async () => {
      closeDock()
      fireEvent.keyDown(document.body, { key: 'Escape' })
      openWindow(place)
    })
  }

  openWindow(place)
  await renderPage(
    <PageContext value={page}>
      {place === 'own' ? <OwnWindow /> : <MainWindow />}
      <Layers shown={({ popout }) => popout === true} />
    </PageContext>,
  )
  await reset()
  const names = controls().map(nameOf)
  const openers = names.map((name, i): [string, () => void] => {
    const nth = names.slice(0, i).filter((other) => other === name).length
    // Found anew each time: the window may have been drawn again.
    const find = () => controls().filter((control) => nameOf(control) === name)[nth]
    return [name, () => find()?.click()]
  })
  openers.push(['return screen', openReturn])
  // The main window has a button for it.
  if (place === 'own') openers.push(['palette', openPalette])
  const pressed = new Set<string>()
  for (const [opener, open] of openers) {
    await reset()
    const before = new Set(controls())
    const effects = await judge(opener, open)
    // What stands in a new pane or on another screen is no part of this.
    if (effects.some((effect) => /^(workspace|screen|mode|open)/.test(effect))) continue
    const opened = () => controls().filter((control) => !before.has(control))
    for (const [j, name] of opened().map(nameOf).entries()) {
      if (pressed.has(`${opener} ${name}`)) continue
      pressed.add(`${opener} ${name}`)
      await reset()
      await act(async () => open())
      const control = opened()[j]
      if (control) await judge(nameOf(control), () => control.click())
    }
  }
  return unseen
}

test('whatever the window of a single workspace offers is done there, or the main window comes up', async () => {
  const isSeen = (effects: string[]) =>
    effects.includes('notifyActivate') || !effects.some((effect) => UNSEEN.test(effect))
  expect(await pressAll('own', isSeen)).toEqual([])
})

/** The menu and the sidebar themselves show what these have changed. */
const SEEN_AT_ONCE = /^(Окна не мешают друг другу|Закрыть «)/

test('what the main window changes in a workspace elsewhere is seen, since its window comes up', async () => {
  const isSeen = (effects: string[], name: string) =>
    !effects.includes('workspace a') ||
    effects.includes('raiseWorkspace') ||
    effects.includes('dockWorkspace') ||
    SEEN_AT_ONCE.test(name)
  expect(await pressAll('main', isSeen)).toEqual([])
})
