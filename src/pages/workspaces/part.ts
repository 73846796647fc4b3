import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'
import { WORKSPACE_ACTIONS } from './actions.ts'
import { SidebarWorkspaces } from './chrome/workspace-list/sidebar-workspaces.tsx'
import { initAttention } from './views/attention/list.ts'
import { TransferHost } from './views/drag/transfer.tsx'

export const workspacesPart: PagePart = {
  screens: { canvas: lazyView(async () => (await import('./views/main-canvas/main-canvas-view.tsx')).MainCanvasView) },
  layers: { transfer: { View: TransferHost, popout: true } },
  sidebarSections: { workspaces: { order: 10, shownIn: ['code'], View: SidebarWorkspaces } },
  actions: WORKSPACE_ACTIONS,
  watchers: { attention: initAttention },
}
