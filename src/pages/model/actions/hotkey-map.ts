import { type Bindings, isMouseCombo, normalizeCombo } from '#pages/kit/hotkeys'
import { forwardsToApp } from '#shared/window/keys'

/** Keys that a web page in a browser pane gives back to the application; the others are the page's own. */
export function browserForwardCombos(bindings: Bindings, talkCombo: string): string[] {
  const combos = new Set([...bindings.keys(), ...(talkCombo ? [talkCombo] : [])].map(normalizeCombo))
  return [...combos].filter((combo) => !isMouseCombo(combo) && forwardsToApp(combo, combos, talkCombo)).sort()
}
