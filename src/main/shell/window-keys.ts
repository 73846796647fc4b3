import type { DesktopWindow, KeyPress } from '#desktop'

type WindowAction = 'fullScreen' | 'reload' | 'developerTools'

/** The shortcuts that every application window has, whatever its page does with the key. */
function windowActionOf(key: KeyPress, mac: boolean): WindowAction | undefined {
  const letter = (code: string, character: string) => (mac ? key.code === code : key.key.toLowerCase() === character)
  if (key.code === 'F11') return 'fullScreen'
  if (key.code === 'F5' && (key.ctrl || key.shift)) return 'reload'
  if (letter('KeyR', 'r') && (mac ? key.meta && !key.ctrl : key.ctrl && key.shift)) return 'reload'
  if (key.code === 'F12') return 'developerTools'
  if (letter('KeyI', 'i') && (mac ? key.meta && key.alt : key.ctrl && key.shift)) return 'developerTools'
}

export function attachWindowKeys(window: DesktopWindow, mac: boolean) {
  const actions: Record<WindowAction, () => void> = {
    fullScreen: () => window.setFullScreen(!window.isFullScreen()),
    reload: () => window.page.reload(),
    developerTools: () => window.page.toggleDeveloperTools(),
  }
  window.page.on('keyDown', (key) => {
    const action = windowActionOf(key, mac)
    if (action && !key.repeat) actions[action]()
  })
}
