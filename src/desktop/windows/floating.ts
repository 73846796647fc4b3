import { windowMark } from '../browser/engine.ts'
import type { Rect } from '../types.ts'
import type { EngineWindow } from './window.ts'
import type { FreeWindow } from './x11-free.ts'

/** Beyond every screen. A hidden window stands there, so that its page goes on as if it were seen. */
const OUT_OF_SIGHT = -10_000

export interface FloatingDeps {
  /** The window with this mark before anybody sees it, where that can be had. */
  catchWindow(mark: string): Promise<FreeWindow | undefined>
  /** Device pixels for each of the page's. */
  scale(): number
}

/**
 * Makes a window float, before it opens: the browser only draws it; place, sight and focus are set past the browser
 * and the window manager. A window that was not caught stays an ordinary one.
 */
export function floatWindow(window: EngineWindow, { catchWindow, scale }: FloatingDeps): void {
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
  // It opens out of sight, wherever the browser would put it.
  ordinary.setBounds({ ...bounds, x: OUT_OF_SIGHT })

  Object.assign(window, {
    firstLook() {
      const look = ordinary.firstLook()
      catchWindow(windowMark(look.name)).then(
        (caught) => {
          free = caught
          place()
        },
        () => {},
      )
      return look
    },
    async attach(target, browser) {
      await ordinary.attach(target, browser)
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
