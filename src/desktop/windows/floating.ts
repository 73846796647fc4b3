import { OUT_OF_SIGHT } from '../browser/x11-hold.ts'
import type { Rect } from '../types.ts'
import type { EngineWindow } from './window.ts'
import { type FreeWindow, freeWindow } from './x11-free.ts'

/**
 * Makes a window float, before it opens: the browser only draws it; position, visibility and focus are set through X11,
 * bypassing the window manager. A window that is not held stays an ordinary one. `scale`: the device pixel ratio.
 */
export function floatWindow(window: EngineWindow, scale: () => number): void {
  const ordinary = { ...window }
  let free: FreeWindow | undefined
  let open = false
  let bounds = ordinary.bounds()
  let visible = false
  let focused = false

  const place = () => {
    const factor = scale()
    const pixels = ({ x, y, width, height }: Rect): Rect => ({
      x: visible ? Math.round(x * factor) : OUT_OF_SIGHT,
      y: Math.round(y * factor),
      width: Math.round(width * factor),
      height: Math.round(height * factor),
    })
    if (free) free.place(pixels(bounds))
    else if (open) ordinary.setBounds(bounds)
  }
  const setVisible = (now: boolean) => {
    if (visible === now) return
    visible = now
    if (free || !open) place()
    else if (now) ordinary.showInactive()
    else ordinary.hide()
  }
  window.on('blur', () => {
    focused = false
  })
  // The window opens out of sight, wherever the browser would put it.
  ordinary.setBounds({ ...bounds, x: OUT_OF_SIGHT })

  Object.assign(window, {
    async attach(target, browser) {
      // A floating window is never handed to the window manager.
      const attached = ordinary.attach({ ...target, held: Promise.resolve(undefined) }, browser)
      const [held] = await Promise.all([target.held, attached])
      free = held && freeWindow(held)
      open = true
      // The browser has put it where it puts windows.
      place()
      if (visible && !free) ordinary.showInactive()
    },
    detach() {
      open = false
      free = undefined
      ordinary.detach()
    },

    show() {
      setVisible(true)
      window.focus()
    },
    showInactive: () => setVisible(true),
    hide() {
      window.blur()
      setVisible(false)
    },
    focus() {
      focused = true
      if (free) free.focus()
      else ordinary.focus()
    },
    blur() {
      if (!focused) return
      focused = false
      free?.blur().catch(() => {}) // The X server is gone, and with it every window.
    },
    setBounds(wanted) {
      bounds = wanted
      place()
    },
    bounds: () => bounds,
    isVisible: () => visible,
    // A click makes the page believe that it has the keyboard.
    isFocused: () => (free ? focused : ordinary.isFocused()),
  } satisfies Partial<EngineWindow>)
}
