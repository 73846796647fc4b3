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
  /** Who had the focus: a window that the manager knows, else any. Settles when the focus has been taken. */
  let before = Promise.resolve({ active: 0, focus: 0 })
  const take = async (known: { active: number; focus: number }) => {
    const [active, holder] = await Promise.all([
      x.property(x.root, '_NET_ACTIVE_WINDOW'),
      x.ask(XRequest.getInputFocus, []),
    ])
    const focus = holder.readUInt32LE(8)
    setFocus(id)
    return focus === id ? known : { active: active.length >= 4 ? active.readUInt32LE(0) : 0, focus }
  }
  return {
    place,
    focus() {
      before = before.then(take)
      before.catch(() => {}) // Without an X server there is nothing to see either.
    },
    async blur() {
      const { active, focus } = await before
      // Also for the case that the window of before is gone.
      setFocus(THE_POINTERS_WINDOW)
      if (active) await x.tellWindowManager(active, '_NET_ACTIVE_WINDOW', [BY_THE_USER, 0])
      else if (focus) setFocus(focus)
    },
  }
}
