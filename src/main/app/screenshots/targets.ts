import type { CommandAnswer } from '#bridge'
import { harnessOf } from '#shared/programs/harness'
import type { ShotTarget, ShotTargets } from '#shared/screenshots'

/** Only panes with an agent program: a shell would run what a screenshot says. In an archived workspace nothing starts. */
export const targetsIn = (
  { activeWorkspaceId, workspaces }: CommandAnswer<'list'>,
  activePaneId: string | null,
  waits: (paneId: string) => boolean,
): ShotTargets => ({
  activeWorkspaceId: activeWorkspaceId ?? null,
  activePaneId,
  panes: workspaces
    .filter(({ archived }) => !archived)
    .flatMap((workspace) =>
      workspace.panes.filter(harnessOf).map(
        ({ id, title, agent }): ShotTarget => ({
          id,
          title: title || agent,
          agent,
          workspaceId: workspace.id,
          workspaceName: workspace.name,
          root: workspace.root,
          waits: waits(id),
        }),
      ),
    ),
})
