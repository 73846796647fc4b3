import { serialQueue } from '#shared/base'
import type { HeldWindow } from '../browser/x11-hold.ts'
import { XRequest } from '../protocol/x11.ts'

const THE_POINTERS_WINDOW = 1
/** In a request to the window manager: "the user wants it". */
const BY_THE_USER = 2

/** A window that stays held: no frame, no task bar, every desktop, no focus of its own. */
export interface FreeWindow extends Pick<HeldWindow, 'place'> {
  focus(): void
  /** Gives the focus back to the window that had it. */
  blur(): Promise<void>
}

export function freeWindow({ x, id, place }: HeldWindow): FreeWindow {
  const setFocus = (to: number) => x.tell(XRequest.setInputFocus, [to, 0], THE_POINTERS_WINDOW)
  const changes = serialQueue()
  /** Who had the focus: the window manager's active window, and the X server's. */
  let before = { active: 0, focus: 0 }
  const take = async () => {
    const [active, holder] = await Promise.all([
      x.property(x.root, '_NET_ACTIVE_WINDOW'),
      x.ask(XRequest.getInputFocus, []),
    ])
    const focus = holder.readUInt32LE(8)
    setFocus(id)
    if (focus !== id) before = { active: active.length >= 4 ? active.readUInt32LE(0) : 0, focus }
  }
  const giveBack = async () => {
    const { active, focus } = before
    // First, in case that window is gone.
    setFocus(THE_POINTERS_WINDOW)
    if (active) await x.tellWindowManager(active, '_NET_ACTIVE_WINDOW', [BY_THE_USER, 0])
    else if (focus) setFocus(focus)
  }
  return {
    place,
    // Taking the focus fails only when the X server is gone, and with it every window.
    focus: () => void changes.run(take).catch(() => {}),
    blur: () => changes.run(giveBack),
  }
}
