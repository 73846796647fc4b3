import type { InPage } from '#bridge'
import { listedPane } from '#main/window/shell'

/** Shows the phone beside the agent that works on it. Once for each agent: who closes the pane doesn't want it. */
export function createAgentPane(inPage: InPage) {
  const served = new Set<string>()

  return async function ensurePane(agentPaneId: string, workspaceId: string): Promise<void> {
    if (served.has(agentPaneId)) return
    served.add(agentPaneId)
    const { workspace } = await listedPane(inPage, agentPaneId, workspaceId)
    if (!workspace || workspace.panes.some(({ agent }) => agent === 'phone')) return
    await inPage('createPane', {
      workspaceId: workspace.id,
      agent: 'phone',
      mode: 'grid',
      title: 'Телефон',
      activate: false,
    })
  }
}
