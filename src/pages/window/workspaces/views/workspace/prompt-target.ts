import { activePaneId } from '#pages/model/records'
import { isTerminalKind, type Workspace } from '#shared/window/state'

/** The pane that a prompt goes to: the active one, unless it runs no program that could take the text. */
export function promptTarget(workspace: Workspace): string | undefined {
  const target = activePaneId(workspace)
  return workspace.panes.find(({ id, agent }) => id === target && isTerminalKind(agent))?.id
}
