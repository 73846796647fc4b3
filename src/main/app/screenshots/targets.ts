import type { CommandAnswer } from '#bridge'
import { type AgentStatus, harnessOf } from '#shared/programs/harness'
import type { ShotTarget, ShotTargets } from '#shared/screenshots'

/**
 * Only panes with an agent program, be it one that the user has started by hand in a terminal: a shell would run what a
 * screenshot says. In an archived workspace nothing starts.
 */
export const targetsIn = (
  { activeWorkspaceId, workspaces }: CommandAnswer<'list'>,
  activePaneId: string | null,
  statusOf: (paneId: string) => AgentStatus | undefined,
): ShotTargets => ({
  activeWorkspaceId: activeWorkspaceId ?? null,
  activePaneId,
  panes: workspaces
    .filter(({ archived }) => !archived)
    .flatMap((workspace) =>
      workspace.panes
        .filter((pane) => harnessOf(pane) ?? statusOf(pane.id))
        .map(
          ({ id, title, agent }): ShotTarget => ({
            id,
            title: title || agent,
            agent,
            workspaceId: workspace.id,
            workspaceName: workspace.name,
            root: workspace.root,
            waits: statusOf(id) === 'waiting',
          }),
        ),
    ),
})
