import { record } from '#pages/kit/system'
import { bumpQuickAction } from '#pages/model/actions'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import type { EngineCard } from '../engines/cards.tsx'
import { addEnginePane } from '../engines/store.ts'
import { showUndeliveredTask } from './undelivered-task.tsx'

/** Starts an agent with its first task; false when there was no pane to add. */
export function launchWithPrompt(workspace: Workspace, engine: EngineCard, text: string): boolean {
  if (!workspace.root) return false
  const { id, kind } = engine
  const paneId =
    kind === 'custom' ? addEnginePane(workspace.id, engine) : useStore.getState().addPane(workspace.id, kind)
  if (!paneId) return false
  if (kind !== 'custom') bumpQuickAction(`add-${kind}`)
  record('launch_with_prompt', { id })
  const giveBack = () => showUndeliveredTask(engine.label, workspace.name, text)
  yelto.paneSubmit?.(paneId, text).then((delivered) => delivered || giveBack(), giveBack)
  return true
}
