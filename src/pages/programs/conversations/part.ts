import { workspaceInUse } from '#pages/model/actions'
import { useChromeStore } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { HandoffHost, TransferHost } from './handoff/hosts.tsx'
import { SessionsPanel } from './panel/sessions-panel.tsx'
import { watchSessions } from './store/events.ts'
import { prefetchSessions } from './store/lists.ts'

function toggleSessions(): void {
  useChromeStore.getState().toggleDrawer('sessions')
  const workspace = workspaceInUse()
  if (workspace && useChromeStore.getState().drawer) prefetchSessions(workspace)
}

export const conversationsPart: PagePart = {
  layers: { handoff: { View: HandoffHost, popout: true }, transfer: { View: TransferHost, popout: true } },
  drawerTabs: {
    // Not loaded on demand: the search that is typed right after its hotkey would go to the agent in the terminal.
    sessions: { of: 'workspace', View: SessionsPanel },
  },
  actions: { sessions: toggleSessions },
  watchers: { sessions: watchSessions },
}
