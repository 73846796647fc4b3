import { lazyView } from '#pages/kit/ui'
import { showCodeScreen, useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import { DrawerHost } from './drawer/drawer-host.tsx'
import { ResumeStrip } from './resume/resume-turns.tsx'
import { closeReturnByKeys, ReturnScreenHost, toggleReturnScreen } from './return/return-host.tsx'
import { Dashboard } from './screen/dashboard.tsx'

export const dashboardPart: PagePart = {
  // Not loaded on demand: most starts lead here.
  screens: { dashboard: Dashboard },
  layers: {
    drawer: { View: DrawerHost, beside: true, popout: true },
    returnScreen: { View: ReturnScreenHost, popout: true },
  },
  workspaceFeet: { resume: { View: ResumeStrip } },
  drawerTabs: {
    memory: { of: 'workspace', View: lazyView(async () => (await import('./notes/memory-panel.tsx')).MemoryPanel) },
    usage: { of: 'all', View: lazyView(async () => (await import('./usage/usage-panel.tsx')).UsagePanel) },
  },
  actions: {
    dashboard() {
      showCodeScreen()
      useStore.getState().openDashboard()
    },
    'return-screen': toggleReturnScreen,
    memory: () => useChromeStore.getState().toggleDrawer('memory'),
    usage: () => useChromeStore.getState().toggleDrawer('usage'),
  },
  watchers: { returnKeys: closeReturnByKeys },
}
