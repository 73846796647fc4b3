import { record } from '#pages/kit/system'
import { bumpQuickAction } from '#pages/model/actions'
import type { EngineCard } from '#pages/model/programs'
import { UNNAMED, useStore } from '#pages/model/workspaces'
import { cutWords, foldSpaces } from '#shared/base'
import type { Workspace } from '#shared/window/state'
import { addEnginePane } from '../add/engine-pane.ts'
import { giveFirstTask } from './first-task.ts'

/** What the sidebar has room for. */
const NAME_LENGTH = 40

/** Starts an agent with its first task; false when there was no pane to add. */
export function launchWithPrompt(workspace: Workspace, engine: EngineCard, text: string): boolean {
  if (!workspace.root) return false
  const { id, kind } = engine
  const name = workspace.name === UNNAMED ? cutWords(foldSpaces(text), NAME_LENGTH) : workspace.name
  if (name !== workspace.name) useStore.getState().renameWorkspace(workspace.id, name)
  const paneId =
    kind === 'custom' ? addEnginePane(workspace.id, engine) : useStore.getState().addPane(workspace.id, kind)
  if (!paneId) return false
  if (kind !== 'custom') bumpQuickAction(`add-${kind}`)
  record('launch_with_prompt', { id })
  giveFirstTask(paneId, { agent: engine.label, workspace: name, text })
  return true
}
