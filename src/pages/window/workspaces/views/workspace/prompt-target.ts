import { activePaneId } from '#pages/model/records'
import { isTerminalKind, type Workspace } from '#shared/window/state'

/** The pane that a prompt goes to: the active one, or the only one that runs a program which could take the text. */
export function promptTarget(workspace: Workspace): string | undefined {
  const terminals = workspace.panes.filter(({ agent }) => isTerminalKind(agent))
  const active = activePaneId(workspace)
  return (terminals.find(({ id }) => id === active) ?? (terminals.length === 1 ? terminals[0] : undefined))?.id
}
