import { isPopoutWindow } from '#pages/kit/system'
import { lazyView } from '#pages/kit/ui'
import { shareTyped } from '#pages/model/chats'
import { resolveMainView, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { followChange, useStore } from '#pages/model/workspaces'
import { useYeltBar } from './dock/bar.ts'
import { YeltAgentView } from './dock/dock.tsx'
import { DockHost } from './dock/dock-host.tsx'
import { openYeltChat } from './dock/store.ts'
import { TeamEntry } from './dock/team-entry.tsx'
import { YeltFlowLayer } from './flow/flow-layer.tsx'
import { YeltOrb } from './global/orb.tsx'
import { GlobalAgentEntry, SidebarGlobalAgent } from './global/sidebar.tsx'
import { connectGlobalAgent } from './global/store.ts'
import { WorkspaceTask } from './task-box/task-box.tsx'

/** What opens the general agent also leads back to the workspace. */
function switchGlobalAgent(): void {
  const { screen, activeWorkspaceId, openGlobalAgent, setActiveWorkspace } = useStore.getState()
  const { open, peek } = useSettingsOpen.getState()
  const { mode } = useChromeStore.getState()
  const view = resolveMainView({ mode, screen, settingsOpen: open && !peek, popout: false })
  if (view === 'global-agent' && activeWorkspaceId) setActiveWorkspace(activeWorkspaceId)
  else openGlobalAgent()
}

export const ownAgentPart: PagePart = {
  screens: {
    yelt: YeltAgentView,
    'global-agent': lazyView(async () => (await import('./global/global-agent-view.tsx')).GlobalAgentView),
  },
  layers: {
    yelt: { View: DockHost, beside: true, popout: true },
    yeltFlow: { View: YeltFlowLayer, popout: true },
  },
  sidebarSections: {
    yelt: { order: 5, shownIn: ['code', 'agent', 'chat'], View: GlobalAgentEntry },
    yeltChats: { order: 9, shownIn: ['code'], View: SidebarGlobalAgent },
    yeltTeam: { order: 9, shownIn: ['agent'], View: TeamEntry },
  },
  titleTools: { yelt: YeltOrb },
  workspaceFeet: {
    yelt: {
      View: WorkspaceTask,
      menuItem: (workspaceId) => ({
        label: 'Строка YeltoAgent',
        icon: 'compass',
        tooltip: 'Поле задачи YeltoAgent внизу воркспейса: задача по линии уплывает в нужный терминал',
        checked: useYeltBar.getState().on[workspaceId] === true,
        disabled:
          !useStore.getState().workspaces.find(({ id }) => id === workspaceId)?.panes.length &&
          'Строка стоит под панелями: сначала откройте хотя бы одну',
        run() {
          useYeltBar.getState().toggle(workspaceId)
          followChange(workspaceId)
        },
      }),
    },
  },
  settingsPages: { yelt: lazyView(async () => (await import('./settings/yelt-page.tsx')).YeltPage) },
  actions: {
    command: openYeltChat,
    // Only the main window has the screen of the agent above all workspaces.
    'command-bar': () => (isPopoutWindow() ? openYeltChat() : switchGlobalAgent()),
  },
  watchers: { globalAgent: connectGlobalAgent, typed: shareTyped },
}
