import { isMacPlatform } from '#pages/kit/system'

interface Keyboard extends EventTarget {
  getLayoutMap?(): Promise<ReadonlyMap<string, string>>
}

/** Which character each physical key gives without modifiers; empty where the browser doesn't tell. */
let layout: ReadonlyMap<string, string> = new Map()
let watched: Keyboard | undefined

export function watchKeyboardLayout(): void {
  const { keyboard } = navigator as { keyboard?: Keyboard }
  if (!keyboard?.getLayoutMap || keyboard === watched) return
  watched = keyboard
  const read = async () => {
    try {
      layout = (await keyboard.getLayoutMap?.()) ?? layout
    } catch {
      // The layout read before is the better guess, and AltGr itself is reported by most systems.
    }
  }
  keyboard.addEventListener?.('layoutchange', read)
  // Not every browser has that event; the system's settings are changed in another window.
  addEventListener('focus', read)
  read()
}

/** While such letters are typed, the map still tells of the user's Latin layout and proves nothing. */
const OTHER_SCRIPT = /^(?!\p{Script=Latin})\p{L}$/u

type Press = Pick<KeyboardEvent, 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey' | 'code' | 'key' | 'getModifierState'>

/**
 * On some layouts AltGr arrives as Ctrl+Alt: such a press types a character and runs nothing. A Mac has no AltGr: there Control
 * with Option is a hotkey, whatever character Option makes of the key.
 */
export function isAltGrText(event: Press, mac = isMacPlatform()): boolean {
  if (mac || !event.ctrlKey || !event.altKey || event.metaKey || [...event.key].length !== 1) return false
  if (event.getModifierState?.('AltGraph')) return true
  if (event.shiftKey || OTHER_SCRIPT.test(event.key)) return false
  const base = layout.get(event.code)
  return base !== undefined && base.toLowerCase() !== event.key.toLowerCase()
}
