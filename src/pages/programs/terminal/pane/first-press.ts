import { WINDOW_ACTIVATION_MS } from './constants.ts'
import type { PaneCore } from './core.ts'
import { isMouseReport, reportsDrag } from './terminal-data.ts'

/**
 * Keeps from an agent a click that only brings its terminal the keyboard: one on a message of OpenCode opens a menu whose
 * first entry takes back the agent's changes, and there goes what is typed next; one on an answer to its question gives it.
 * A press that goes on as a drag selects text, which agents do themselves, so they hear of it then.
 */
export function withoutFirstClick(
  { host, signal, inputBox }: PaneCore,
  take: (data: string) => void,
): (data: string) => void {
  let bringsKeyboard = false
  let press: string | undefined
  let activeSince = Number.NEGATIVE_INFINITY
  addEventListener(
    'focus',
    ({ timeStamp }) => {
      activeSince = timeStamp
    },
    { signal },
  )
  // By the time of "mousedown" the pane may have the keyboard.
  host.addEventListener(
    'pointerdown',
    ({ timeStamp }) => {
      // The page mostly hears of the focus before the press that has brought it.
      const isWindowActive = document.hasFocus() && timeStamp - activeSince > WINDOW_ACTIVATION_MS
      bringsKeyboard = !(isWindowActive && host.contains(document.activeElement)) && inputBox.runsAgent()
      press = undefined
    },
    { capture: true, signal },
  )
  // The widget reports the release first.
  const end = () =>
    setTimeout(() => {
      bringsKeyboard = false
    })
  addEventListener('mouseup', end, { capture: true, signal })
  return (data) => {
    if (!bringsKeyboard || !isMouseReport(data)) take(data)
    else if (!reportsDrag(data)) press ??= data
    else {
      bringsKeyboard = false
      if (press) take(press)
      take(data)
    }
  }
}
