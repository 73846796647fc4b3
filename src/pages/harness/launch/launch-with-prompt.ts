import { record } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/state'
import { bridge } from '../bridge.ts'
import type { EngineCard } from '../engines/cards.tsx'
import { addEnginePane } from '../engines/store.ts'
import { bumpQuickAction } from '../quick/quick-actions.ts'

/** Starts an agent with its first task; false when there was no pane to add. */
export function launchWithPrompt(workspace: Workspace, engine: EngineCard, text: string): boolean {
  if (!workspace.root) return false
  const { id, kind } = engine
  const paneId =
    kind === 'custom' ? addEnginePane(workspace.id, engine) : useStore.getState().addPane(workspace.id, kind)
  if (!paneId) return false
  if (kind !== 'custom') bumpQuickAction(`add-${kind}`)
  record('launch_with_prompt', { id })
  bridge()
    .paneSubmit?.(paneId, text)
    .then(
      (delivered) => {
        if (!delivered) console.warn('[launch] запрос не доехал до панели', paneId)
      },
      () => {}, // The pane runs, and shows that its input is empty.
    )
  return true
}
