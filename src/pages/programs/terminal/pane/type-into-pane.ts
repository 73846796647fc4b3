import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { wrapPaste } from './paste.ts'
import { inputDrops } from './registries.ts'

/** Types a text into a pane, without sending it off. */
export function typeIntoPane(paneId: string, text: string): void {
  const { exited, asleep } = usePaneRuntimeStore.getState()
  const held = paneId in exited || paneId in asleep ? inputDrops.get(paneId) : undefined
  // Without a process the input would be lost; the pane itself keeps it until one runs.
  if (held) held.drop(text)
  else yelto.ptyInput?.(paneId, wrapPaste(text))
}
