import { launchEnginePane, openPane, useAgentStatusStore } from '#pages/harness'
import { hotkeyAction } from '#pages/kit/hotkeys'
import { openFolder } from '#pages/kit/links'
import { isPopoutWindow, record } from '#pages/kit/system'
import { type DrawerTab, setUiMode, toggleSettings, type UiMode, useChromeStore } from '#pages/model/modes'
import { activePaneId } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { gotoPane, showCodeScreen, toggleLightTheme } from '#pages/workspaces/chrome'
import { closePane, offeredKinds } from '#pages/workspaces/views'
import type { AgentKind, Workspace } from '#shared/state'
import { currentWorkspace, inCurrent, visibleWorkspace } from './current.ts'
import { neighbours } from './neighbours.ts'

export interface Runner {
  /** Whether the page has what the action leads to. */
  offered?(): boolean
  run(): void
}

const FONT_DEFAULT = 13
const FONT_MIN = 8
const FONT_MAX = 32

const onVisible = (act: (workspace: Workspace, paneId: string | undefined) => void) => () => {
  const workspace = visibleWorkspace()
  if (workspace) act(workspace, activePaneId(workspace))
}

const pane = (kind: AgentKind): Runner => ({
  offered: () => offeredKinds().includes(kind),
  run: inCurrent((workspace) => openPane(workspace, kind)),
})

/** Goes round at both ends; an unknown place counts as the first. */
function neighbour<T>(items: readonly T[], index: number, delta: number): T | undefined {
  return items.at((Math.max(0, index) + delta) % items.length)
}

const stepPane = (delta: number) =>
  onVisible(({ id, panes }, active) => {
    if (panes.length < 2) return
    const next = neighbour(
      panes,
      panes.findIndex((pane) => pane.id === active),
      delta,
    )
    if (next) useStore.getState().setActivePane(id, next.id)
  })

const stepWorkspace = (delta: number) => () => {
  const { workspaces, activeWorkspaceId, setActiveWorkspace } = useStore.getState()
  const live = workspaces.filter(({ archived }) => !archived)
  if (live.length < 2) return
  const next = neighbour(
    live,
    live.findIndex(({ id }) => id === activeWorkspaceId),
    delta,
  )
  if (!next) return
  showCodeScreen()
  setActiveWorkspace(next.id)
}

/** To the pane that has waited longest; the palette, when none waits. */
function gotoWaiting(): void {
  const { statuses } = useAgentStatusStore.getState()
  const [longest] = useStore
    .getState()
    .workspaces.filter(({ archived }) => !archived)
    .flatMap(({ id, panes }) => panes.map((pane) => ({ workspaceId: id, paneId: pane.id, event: statuses[pane.id] })))
    .filter(({ event }) => event?.status === 'waiting')
    .sort((a, b) => (a.event?.ts ?? 0) - (b.event?.ts ?? 0))
  if (longest) gotoPane(longest.workspaceId, longest.paneId)
  else useChromeStore.getState().openPalette()
}

const bumpFont = (delta?: number) => () => {
  const { settings, update } = useSettingsStore.getState()
  const wanted = delta === undefined ? FONT_DEFAULT : (settings.fontSize ?? FONT_DEFAULT) + delta
  update({ fontSize: Math.min(FONT_MAX, Math.max(FONT_MIN, wanted)) })
}

function popout({ id }: Workspace): void {
  const inOwnWindow = isPopoutWindow()
  void (inOwnWindow ? globalThis.yelto?.dockWorkspace?.(id) : globalThis.yelto?.popoutWorkspace?.(id))
  record(inOwnWindow ? 'workspace_dock' : 'workspace_popout')
}

function toggleReturnScreen(): void {
  const { returnInfo, openReturn, closeReturn } = useChromeStore.getState()
  if (returnInfo) closeReturn()
  else openReturn({ since: Date.now(), awayMs: 0, manual: true })
}

function togglePalette(): void {
  const { paletteOpen, openPalette, closePalette } = useChromeStore.getState()
  if (paletteOpen) closePalette()
  else openPalette()
}

/** The screens exist in code mode only. */
const screen = (name: string, open: 'openDashboard' | 'openMainCanvas' | 'openLibrary'): Runner => ({
  offered: () => neighbours.views.has(name),
  run() {
    showCodeScreen()
    useStore.getState()[open]()
  },
})

const drawer = (tab: DrawerTab): Runner => ({
  offered: () => neighbours.views.has(tab),
  run: () => useChromeStore.getState().toggleDrawer(tab),
})

const mode = (name: UiMode): Runner => ({
  // Code mode is always there; an action for it makes sense beside another one.
  offered: () =>
    name === 'code' ? neighbours.views.has('agent') || neighbours.views.has('chat') : neighbours.views.has(name),
  run: () => setUiMode(name),
})

/** What each action does. The global screenshot key and push-to-talk are no actions of the page. */
export const RUNNERS: Readonly<Record<string, Runner>> = {
  'new-claude': pane('claude'),
  'new-codex': pane('codex'),
  'new-opencode': { run: inCurrent(({ id }) => launchEnginePane(id, 'opencode')) },
  'new-shell': pane('shell'),
  'new-browser': pane('browser'),
  'new-phone': pane('phone'),
  worktree: {
    offered: () => neighbours.views.has('worktree'),
    run: inCurrent(() => useChromeStore.getState().setWsModal('worktree')),
  },
  'pane-next': { run: stepPane(+1) },
  'pane-prev': { run: stepPane(-1) },
  'pane-max': { run: onVisible(({ id }, paneId) => paneId && useStore.getState().toggleMaximizedPane(id, paneId)) },
  'pane-close': { run: onVisible(({ id }, paneId) => paneId && closePane(id, paneId)) },
  layout: {
    run: onVisible(({ id, layoutMode }) =>
      useStore.getState().setLayoutMode(id, layoutMode === 'canvas' ? 'split' : 'canvas'),
    ),
  },
  'layout-tile': { run: onVisible(({ id, panes }) => panes.length > 0 && useStore.getState().fitWorkspacePanes(id)) },

  'new-workspace': { run: () => useStore.getState().openNewWorkspace() },
  'ws-next': { run: stepWorkspace(+1) },
  'ws-prev': { run: stepWorkspace(-1) },
  popout: {
    run() {
      const workspace = currentWorkspace()
      if (workspace) popout(workspace)
    },
  },
  folder: {
    run() {
      const workspace = currentWorkspace()
      if (!workspace) return
      void openFolder(workspace.root)
      record('open_path_explorer')
    },
  },

  'mode-agent': mode('agent'),
  'mode-code': mode('code'),
  'mode-chat': mode('chat'),
  sidebar: { run: () => useChromeStore.getState().toggleSidebar() },
  palette: { run: togglePalette },
  'command-bar': {
    offered: () => neighbours.views.has('global-agent'),
    run: () => useStore.getState().openGlobalAgent(),
  },
  attention: { run: gotoWaiting },
  'return-screen': { offered: () => neighbours.views.has('return-screen'), run: toggleReturnScreen },
  dashboard: screen('dashboard', 'openDashboard'),
  canvas: screen('canvas', 'openMainCanvas'),
  library: screen('library', 'openLibrary'),
  memory: drawer('memory'),
  sessions: drawer('sessions'),
  usage: drawer('usage'),
  prompts: {
    offered: () => neighbours.views.has('prompts'),
    run: inCurrent(() => useChromeStore.getState().setPromptsOpen(true)),
  },
  settings: { offered: () => neighbours.views.has('settings'), run: () => void toggleSettings() },

  theme: { run: toggleLightTheme },
  'font-bigger': { run: bumpFont(+1) },
  'font-smaller': { run: bumpFont(-1) },
  'font-reset': { run: bumpFont() },
}

/** Whether this application can do it at all; a window of one workspace may still refuse. */
export function actionOffered(id: string): boolean {
  const runner = RUNNERS[id]
  if (runner) return runner.offered?.() ?? true
  if (id === 'shot') return globalThis.yelto?.shotHotkeys !== undefined
  return id === 'voice-ptt' && neighbours.pushToTalk !== undefined
}

/** Answers whether the action ran, which it also does when it finds nothing to act on. */
export function runAction(id: string): boolean {
  const action = hotkeyAction(id)
  const runner = RUNNERS[id]
  if (!action || !runner || !actionOffered(id) || (action.mainOnly && isPopoutWindow())) return false
  runner.run()
  return true
}

export function runHotkeyAction(id: string): void {
  if (runAction(id)) record('hotkey_used', { id })
}
