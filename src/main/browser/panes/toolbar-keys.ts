import type { KeyPress } from '#desktop'

/** While the keyboard is in a pane's toolbar, these act on its web page and not on the window. */
export function toolbarActionOf({ code, ctrl, meta, shift, alt }: KeyPress) {
  if (alt) return undefined
  if (code === 'F11') return 'fullscreen'
  if (code === 'F12') return 'devtools'
  if (code === 'F5') return shift || ctrl ? 'reload-hard' : 'reload'
  if (code === 'KeyR' && (ctrl || meta)) return shift ? 'reload-hard' : 'reload'
}
