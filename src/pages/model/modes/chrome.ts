import { create } from 'zustand'
import { isPopoutWindow, ofWindow, record } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { DEFAULT_MODE, isUiMode, type UiMode } from './modes.ts'
import { closeSettingsAndFlush, useSettingsOpen } from './settings-screen.ts'

const DRAWER_TABS = ['memory', 'sessions', 'usage'] as const
export type DrawerTab = (typeof DRAWER_TABS)[number]
export type WorkspaceModal = 'worktree' | 'sound' | 'background'

/** What the return screen tells about. */
export interface ReturnInfo {
  /** When the user left. */
  since: number
  awayMs: number
  /** Opened by hand. */
  manual: boolean
}

export interface ChromeState {
  mode: UiMode
  /** Agent mode shows the own agent or the teammates. */
  agentSurface: 'yelt' | 'team'
  sidebarHidden: boolean
  drawer: DrawerTab | null
  paletteOpen: boolean
  /** The text that the palette opens with. */
  paletteQuery: string
  promptsOpen: boolean
  /** The check of the programs that the application needs. */
  programsOpen: boolean
  wsModal: WorkspaceModal | null
  returnInfo: ReturnInfo | null

  setMode(mode: UiMode): void
  setAgentSurface(surface: ChromeState['agentSurface']): void
  toggleSidebar(): void
  setSidebarHidden(hidden: boolean): void
  openReturn(info: ReturnInfo): void
  closeReturn(): void
  setDrawer(tab: DrawerTab | null): void
  toggleDrawer(tab: DrawerTab): void
  openPalette(query?: string): void
  closePalette(): void
  setPromptsOpen(open: boolean): void
  setProgramsOpen(open: boolean): void
  setWsModal(modal: WorkspaceModal | null): void
}

const keptMode = ofWindow.read('yelto.uiMode')
/** The user was quicker than the settings. */
let chosenEarly = false
const keptDrawer = ofWindow.read('yelto.drawer')

/** The present view may not have a drawer, or hide it: then the state alone says nothing. */
const drawerOnScreen = (): boolean =>
  [...document.querySelectorAll('[data-side-drawer]')].some((drawer) => drawer.getClientRects().length > 0)

export const useChromeStore = create<ChromeState>()((set, get) => ({
  mode: isUiMode(keptMode) ? keptMode : DEFAULT_MODE,
  agentSurface: 'yelt',
  sidebarHidden: ofWindow.read('yelto.sidebarHidden') === '1',
  drawer: DRAWER_TABS.find((tab) => tab === keptDrawer) ?? null,
  paletteOpen: false,
  paletteQuery: '',
  promptsOpen: false,
  programsOpen: false,
  wsModal: null,
  returnInfo: null,

  setMode(mode) {
    // Choosing agent mode again leads back to the own agent.
    if (mode === 'agent') set({ agentSurface: 'yelt' })
    if (!isUiMode(mode) || mode === get().mode) return
    ofWindow.write('yelto.uiMode', mode)
    set({ mode })
    const { loaded, settings, update } = useSettingsStore.getState()
    if (!loaded) chosenEarly = true
    else if (settings.uiMode !== mode) update({ uiMode: mode })
    record('ui_mode_changed', { mode })
  },
  setAgentSurface: (agentSurface) => set({ agentSurface }),
  toggleSidebar: () => get().setSidebarHidden(!get().sidebarHidden),
  setSidebarHidden(sidebarHidden) {
    ofWindow.write('yelto.sidebarHidden', sidebarHidden ? '1' : null)
    set({ sidebarHidden })
  },
  openReturn: (returnInfo) => set({ returnInfo }),
  closeReturn: () => set({ returnInfo: null }),
  setDrawer(drawer) {
    // The open settings would hide the drawer.
    if (drawer && useSettingsOpen.getState().open) void closeSettingsAndFlush()
    ofWindow.write('yelto.drawer', drawer)
    set({ drawer })
  },
  toggleDrawer(tab) {
    const closes = get().drawer === tab && drawerOnScreen()
    if (!closes) record(`${tab}_panel_toggled`)
    get().setDrawer(closes ? null : tab)
  },
  openPalette: (paletteQuery = '') => set({ paletteOpen: true, paletteQuery }),
  closePalette: () => set({ paletteOpen: false }),
  setPromptsOpen: (promptsOpen) => set({ promptsOpen }),
  setProgramsOpen: (programsOpen) => set({ programsOpen }),
  setWsModal: (wsModal) => set({ wsModal }),
}))

export const setUiMode = (mode: UiMode): void => useChromeStore.getState().setMode(mode)

/** Takes the stored mode over once the settings are there; nothing is counted, and saved only what was chosen before that. */
export function syncModeFromSettings(mode: unknown): void {
  const { mode: present } = useChromeStore.getState()
  if (!isUiMode(mode) || mode === present) return
  if (chosenEarly) {
    useSettingsStore.getState().update({ uiMode: present })
    return
  }
  ofWindow.write('yelto.uiMode', mode)
  useChromeStore.setState({ mode })
}

export function openDrawer(tab: DrawerTab): void {
  const { drawer, setDrawer } = useChromeStore.getState()
  if (drawer !== tab) record(`${tab}_panel_toggled`)
  setDrawer(tab)
}

/** Leaves the other modes and the settings screen, so that a workspace can be seen. */
export function showCodeScreen(): void {
  if (isPopoutWindow()) return
  setUiMode('code')
  const { open, peek } = useSettingsOpen.getState()
  if (open && !peek) void closeSettingsAndFlush()
}
