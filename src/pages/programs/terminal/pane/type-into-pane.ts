import { findPane } from '#pages/model/records'
import { followChange, useStore } from '#pages/model/workspaces'
import { wrapPaste } from './paste.ts'
import { ask } from './process.ts'
import { inputDrops } from './registries.ts'
import { leaveText } from './sleep.ts'

/** False where this window has no view of the pane: only a view knows whether the program takes texts. */
function typeIntoView(paneId: string, text: string): boolean {
  const pane = inputDrops.get(paneId)
  if (pane?.holds()) pane.drop(text)
  else if (pane) yelto.ptyInput(paneId, wrapPaste(text))
  return pane !== undefined
}

async function typeUnseen(paneId: string, text: string): Promise<void> {
  const runs = await ask(yelto.ptyHas(paneId))
  // The user may have turned to the pane meanwhile.
  if (typeIntoView(paneId, text)) return
  if (runs === false) leaveText(paneId, text)
  else yelto.ptyInput(paneId, wrapPaste(text))
}

/** Types a text into a pane, without sending it off. The user goes on from there. */
export function typeIntoPane(paneId: string, text: string): void {
  if (!typeIntoView(paneId, text)) void typeUnseen(paneId, text)
  const place = findPane(useStore.getState().workspaces, paneId)
  if (place) followChange(place.workspace.id)
}
