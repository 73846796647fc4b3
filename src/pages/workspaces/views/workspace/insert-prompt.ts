import { inputDrops, usePaneRuntimeStore, wrapPaste } from '#pages/terminal'
import { bridge } from '../bridge.ts'

/** Types a saved prompt into a pane, without sending it off. */
export function insertPrompt(paneId: string, text: string): void {
  const { exited, asleep } = usePaneRuntimeStore.getState()
  const held = paneId in exited || paneId in asleep ? inputDrops.get(paneId) : undefined
  // Without a process the input would be lost; the pane itself keeps it until one runs.
  if (held) held.drop(text)
  else bridge().ptyInput?.(paneId, wrapPaste(text))
}
