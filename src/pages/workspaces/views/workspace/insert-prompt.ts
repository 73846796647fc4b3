import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { activePaneId } from '#pages/model/records'
import { inputDrops, wrapPaste } from '#pages/terminal'
import { isTerminalKind, type Workspace } from '#shared/state'

/** The pane that a prompt goes to: the active one, unless it runs no program that could take the text. */
export function promptTarget(workspace: Workspace): string | undefined {
  const target = activePaneId(workspace)
  return workspace.panes.find(({ id, agent }) => id === target && isTerminalKind(agent))?.id
}

/** Types a saved prompt into a pane, without sending it off. */
export function insertPrompt(paneId: string, text: string): void {
  const { exited, asleep } = usePaneRuntimeStore.getState()
  const held = paneId in exited || paneId in asleep ? inputDrops.get(paneId) : undefined
  // Without a process the input would be lost; the pane itself keeps it until one runs.
  if (held) held.drop(text)
  else yelto.ptyInput?.(paneId, wrapPaste(text))
}
