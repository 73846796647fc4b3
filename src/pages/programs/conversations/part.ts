import { lazyView } from '#pages/kit/ui'
import { currentWorkspace } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { HandoffHost, TransferHost } from './handoff/hosts.tsx'
import { watchSessions } from './store/events.ts'
import { prefetchSessions } from './store/lists.ts'

function toggleSessions(): void {
  useChromeStore.getState().toggleDrawer('sessions')
  const workspace = currentWorkspace()
  // The list is on its way while the panel's script loads.
  if (workspace && useChromeStore.getState().drawer) prefetchSessions(workspace)
}

export const conversationsPart: PagePart = {
  layers: { handoff: { View: HandoffHost, popout: true }, transfer: { View: TransferHost, popout: true } },
  drawerTabs: {
    sessions: {
      of: 'workspace',
      View: lazyView(async () => (await import('./panel/sessions-panel.tsx')).SessionsPanel),
    },
  },
  actions: { sessions: toggleSessions },
  watchers: { sessions: watchSessions },
}
