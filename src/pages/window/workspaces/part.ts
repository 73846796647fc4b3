import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'
import { nameByFolder, shareLastAgentPanes } from '#pages/model/workspaces'
import { WORKSPACE_ACTIONS } from './actions.ts'
import { SidebarWorkspaces } from './chrome/workspace-list/sidebar-workspaces.tsx'
import { countFullScreen } from './counted.ts'
import { forgetGonePanes } from './gone-panes.ts'
import { initAttention } from './views/attention/list.ts'
import { shareLastFields } from './views/panes/last-fields.ts'

export const workspacesPart: PagePart = {
  screens: { canvas: lazyView(async () => (await import('./views/main-canvas/main-canvas-view.tsx')).MainCanvasView) },
  sidebarSections: { workspaces: { order: 10, shownIn: ['code'], View: SidebarWorkspaces } },
  actions: WORKSPACE_ACTIONS,
  watchers: {
    attention: initAttention,
    fullScreen: countFullScreen,
    names: nameByFolder,
    gonePanes: forgetGonePanes,
    lastFields: shareLastFields,
    lastAgents: shareLastAgentPanes,
  },
}
