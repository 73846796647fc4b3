import type { InPage } from '#bridge'
import { listedPane } from '#main/window/shell'
import { serialQueue } from '#shared/base'

/**
 * Shows the phone beside the agent that works on it, and answers the pane's id. Once for each agent: who closes the pane
 * doesn't want it, until the agent needs him there.
 */
export function createAgentPane(inPage: InPage) {
  const served = new Set<string>()
  /** Two that look at the same time would both find none. */
  const turns = serialQueue()

  async function ensurePane(agentPaneId: string, workspaceId: string): Promise<string | undefined> {
    const { workspace } = await listedPane(inPage, agentPaneId, workspaceId)
    if (!workspace) return
    const shown = workspace.panes.find(({ agent }) => agent === 'phone')
    if (shown) return shown.id
    const { paneId } = await inPage('createPane', {
      workspaceId: workspace.id,
      agent: 'phone',
      mode: 'grid',
      title: 'Телефон',
      activate: false,
    })
    return paneId
  }

  return async (agentPaneId: string, workspaceId: string, isNeeded = false): Promise<string | undefined> => {
    if (served.has(agentPaneId) && !isNeeded) return
    served.add(agentPaneId)
    return turns.run(() => ensurePane(agentPaneId, workspaceId))
  }
}

export type EnsurePane = ReturnType<typeof createAgentPane>
