import { leadHome } from '#pages/kit/keyboard'
import { getPopoutWorkspaceId } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { type GetStore, workspaceById } from './state.ts'

/** They bring something into view in the window that shows it, which may be another one, and open an archive for that. */
export interface GotoActions {
  gotoWorkspace(workspaceId: string): void
  gotoPane(workspaceId: string, paneId: string): void
}

export function gotoActions(get: GetStore): GotoActions {
  /** `target`: the pane or workspace to which the main window then goes. */
  const show = (workspaceId: string, target: string): void => {
    const { poppedOut, screen, activeWorkspaceId, setWorkspaceArchived, setActiveWorkspace } = get()
    const own = getPopoutWorkspaceId()
    if (own === workspaceId) return
    if (poppedOut.includes(workspaceId)) yelto.raiseWorkspace(workspaceId)
    else if (own !== null) yelto.notifyActivate(target)
    else {
      showCodeScreen()
      if (workspaceById(get(), workspaceId)?.archived) setWorkspaceArchived(workspaceId, false)
      else if (screen !== 'workspace' || activeWorkspaceId !== workspaceId) setActiveWorkspace(workspaceId)
    }
  }

  return {
    gotoWorkspace(workspaceId) {
      if (workspaceById(get(), workspaceId)) show(workspaceId, workspaceId)
    },

    gotoPane(workspaceId, paneId) {
      if (!workspaceById(get(), workspaceId)) return
      // First, so that no key reaches the pane that was active before. The other windows take it over.
      get().setActivePane(workspaceId, paneId)
      show(workspaceId, paneId)
      leadHome(paneId)
    },
  }
}
