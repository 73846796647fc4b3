import type { DesktopWindow, KeyPress } from '#desktop'

type WindowAction = 'fullScreen' | 'reload' | 'developerTools'

/** The shortcuts that every application window has, whatever its page does with the key. */
function windowActionOf(key: KeyPress, mac: boolean): WindowAction | undefined {
  // A Russian layout has no such characters, so there the place of the key counts.
  const byPlace = mac || !/^[a-z]$/i.test(key.key)
  const letter = (code: string, character: string) =>
    byPlace ? key.code === code : key.key.toLowerCase() === character
  // With Alt, such combinations are the application's own hotkeys.
  const command = key.ctrl && key.shift && !key.alt
  if (key.code === 'F11') return 'fullScreen'
  if (key.code === 'F5' && (key.ctrl || key.shift)) return 'reload'
  if (letter('KeyR', 'r') && (mac ? key.meta && !key.ctrl : command)) return 'reload'
  if (key.code === 'F12') return 'developerTools'
  if (letter('KeyI', 'i') && (mac ? key.meta && key.alt : command)) return 'developerTools'
}

const claims = new WeakMap<DesktopWindow, (key: KeyPress) => boolean>()

/** A key for which `claim` answers true reaches neither the window's shortcuts nor its page. The last claim holds. */
export const claimWindowKeys = (window: DesktopWindow, claim: (key: KeyPress) => boolean): void =>
  void claims.set(window, claim)

export function attachWindowKeys(window: DesktopWindow, mac: boolean) {
  const actions: Record<WindowAction, () => void> = {
    fullScreen: () => window.setFullScreen(!window.isFullScreen()),
    reload: () => window.page.reload(),
    developerTools: () => window.page.toggleDeveloperTools(),
  }
  // What the page had claimed went with its document.
  window.page.on('navigated', ({ sameDocument }) => sameDocument || claims.delete(window))
  window.page.on('keyDown', (key, withhold) => {
    if (claims.get(window)?.(key)) return withhold()
    const action = windowActionOf(key, mac)
    if (!action) return
    // A terminal would type it: Ctrl+R makes a shell search for an old command with whatever is typed next.
    withhold()
    if (!key.repeat) actions[action]()
  })
}
