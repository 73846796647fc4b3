interface ListedWorkspace {
  id: string
  panes: { id: string; agent: string }[]
}

/** Runs a command in the main window's page, which knows the workspaces. */
type InPage = (command: string, payload: object) => Promise<unknown>

/** Shows the phone beside the agent that works on it. Once for each agent: who closes the pane doesn't want it. */
export function createAgentPane(inPage: InPage) {
  const served = new Set<string>()

  return async function ensurePane(agentPaneId: string, workspaceId: string): Promise<void> {
    if (served.has(agentPaneId)) return
    served.add(agentPaneId)
    // Without a window there is nobody to show it to.
    const listed = await inPage('list', {}).catch(() => ({ workspaces: [] }))
    const { workspaces } = listed as { workspaces: ListedWorkspace[] }
    const workspace =
      workspaces.find(({ panes }) => panes.some(({ id }) => id === agentPaneId)) ??
      workspaces.find(({ id }) => id === workspaceId)
    if (!workspace || workspace.panes.some(({ agent }) => agent === 'phone')) return
    const pane = { agent: 'phone', mode: 'grid', title: 'Телефон', activate: false }
    await inPage('createPane', { workspaceId: workspace.id, ...pane })
  }
}
