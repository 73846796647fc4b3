import { record } from '#pages/kit/system'
import { closeSettings, showCodeScreen } from '#pages/model/modes'
import type { GetStore, SetStore } from './state.ts'

/** The name of a workspace before anybody has given it one. */
export const UNNAMED = 'Новый воркспейс'

export interface ScreenActions {
  openDashboard(): void
  /** Creates a workspace that asks for its folder. */
  openNewWorkspace(): void
  openLibrary(): void
  openHosting(): void
  openMessenger(): void
  openGames(): void
  openGlobalAgent(): void
  openMainCanvas(): void
}

/** Settings that stand beside the screen go, too. */
function leaveSettings(): void {
  showCodeScreen()
  closeSettings()
}

export const screenActions = (set: SetStore, get: GetStore): ScreenActions => ({
  openDashboard() {
    set({ screen: 'dashboard' })
    record('dashboard_opened')
  },
  openNewWorkspace() {
    leaveSettings()
    get().gotoWorkspace(get().createWorkspace({ name: UNNAMED, root: '', panes: [] }))
  },
  openLibrary() {
    set({ screen: 'library' })
    record('library_opened')
  },
  openHosting: () => set({ screen: 'hosting' }),
  openMessenger: () => set({ screen: 'messenger' }),
  openGames: () => set({ screen: 'games' }),
  openGlobalAgent() {
    leaveSettings()
    set({ screen: 'global-agent' })
  },
  openMainCanvas: () => set({ screen: 'canvas' }),
})
