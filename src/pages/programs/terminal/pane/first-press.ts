import type { PaneCore } from './core.ts'
import { isMouseReport } from './terminal-data.ts'

/**
 * Tells which reports of the mouse are kept from an agent: those of a press that only brings its terminal the keyboard. A
 * click on a message of OpenCode opens a menu whose first entry takes back the agent's changes, and there goes what is typed
 * next.
 */
export function watchFirstPress({ host, signal, inputBox }: PaneCore): (data: string) => boolean {
  let bringsKeyboard = false
  // By the time of "mousedown" the pane may have the keyboard.
  host.addEventListener(
    'pointerdown',
    () => {
      bringsKeyboard = !host.contains(document.activeElement) && inputBox.runsAgent()
    },
    { capture: true, signal },
  )
  // The widget reports the release first.
  const end = () =>
    setTimeout(() => {
      bringsKeyboard = false
    })
  addEventListener('mouseup', end, { capture: true, signal })
  return (data) => bringsKeyboard && isMouseReport(data)
}
