import { wrapPaste } from './paste.ts'
import { inputDrops } from './registries.ts'

/** Types a text into a pane, without sending it off. */
export function typeIntoPane(paneId: string, text: string): void {
  const pane = inputDrops.get(paneId)
  if (pane?.holds()) pane.drop(text)
  else yelto.ptyInput(paneId, wrapPaste(text))
}
