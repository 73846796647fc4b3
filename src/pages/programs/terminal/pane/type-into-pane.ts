import { findPane } from '#pages/model/records'
import { followChange, useStore } from '#pages/model/workspaces'
import { wrapPaste } from './paste.ts'
import { inputDrops } from './registries.ts'

/** Types a text into a pane, without sending it off. The user goes on from there. */
export function typeIntoPane(paneId: string, text: string): void {
  const pane = inputDrops.get(paneId)
  if (pane?.holds()) pane.drop(text)
  else yelto.ptyInput(paneId, wrapPaste(text))
  const place = findPane(useStore.getState().workspaces, paneId)
  if (place) followChange(place.workspace.id)
}
