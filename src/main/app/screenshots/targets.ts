import { objectOrEmpty, onlyObjects, text, textOnly, textOrEmpty } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import type { ShotTarget, ShotTargets } from '#shared/screenshots'

/**
 * Only panes with an agent program: a shell would run what a screenshot says. `listed`: the main window's answer to the
 * command "list".
 */
export function targetsIn(listed: unknown, activePaneId: string | null): ShotTargets {
  const { activeWorkspaceId, workspaces } = objectOrEmpty(listed)
  const panes = onlyObjects(workspaces).flatMap((workspace) =>
    onlyObjects(workspace.panes)
      .filter(({ agent, customCommand, engineId }) =>
        harnessOf({ agent: text(agent), customCommand: textOnly(customCommand), engineId: textOnly(engineId) }),
      )
      .map(
        ({ id, title, agent }): ShotTarget => ({
          id: text(id),
          title: textOrEmpty(title) || textOrEmpty(agent) || 'панель',
          agent: text(agent),
          workspaceId: text(workspace.id),
          workspaceName: text(workspace.name),
          root: text(workspace.root),
        }),
      ),
  )
  return { activeWorkspaceId: textOnly(activeWorkspaceId) ?? null, activePaneId, panes }
}
