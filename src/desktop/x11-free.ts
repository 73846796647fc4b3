import type { Rect } from './types.ts'
import type { XDisplay } from './x11.ts'

/** Offsets and numbers below are those of the X protocol, version 11. */
const CHANGE_WINDOW_ATTRIBUTES = 2
const GET_WINDOW_ATTRIBUTES = 3
const MAP_WINDOW = 8
const UNMAP_WINDOW = 10
const CONFIGURE_WINDOW = 12
const SET_INPUT_FOCUS = 42
const GET_INPUT_FOCUS = 43

const UNMANAGED = 1 << 9
const EVENT_MASK = 1 << 11
const EVENTS_OF_CHILDREN = 1 << 19
const PLACE_AND_ON_TOP = 0b1001111
const ON_TOP = 0
const CREATED = 16
const THE_POINTERS_WINDOW = 1
/** In a request to the window manager: "the user wants it". */
const BY_THE_USER = 2

/** The browser names a new window at once, though not in the same breath. */
const NAME_TRIES = 20
const NAME_PAUSE_MS = 5

/** A window that the window manager never hears of: no frame, no task bar, every desktop, no focus of its own. */
export interface FreeWindow {
  /** In device pixels; also brings it above all others. */
  place(bounds: Rect): void
  focus(): void
  /** Gives the focus back to the window that had it. */
  blur(): Promise<void>
}

/** Hears of every new window, so that one which is waited for is caught before it shows. */
export function catchWindows(x: XDisplay): (mark: string) => Promise<FreeWindow> {
  const awaited = new Map<string, (window: number) => void>()

  const nameOf = async (window: number) => {
    for (let tries = 0; tries < NAME_TRIES; tries++) {
      const name = await x.property(window, 'WM_CLASS')
      if (name.length > 0) return name
      await new Promise((done) => setTimeout(done, NAME_PAUSE_MS))
    }
  }
  const meet = async (window: number) => {
    const name = await nameOf(window)
    const mark = [...awaited.keys()].find((each) => name?.includes(each))
    if (mark === undefined) return
    awaited.get(mark)?.(window)
    awaited.delete(mark)
  }
  x.onEvent((event) => {
    // A window that is gone again has no name.
    if (event[0] === CREATED && awaited.size > 0) meet(event.readUInt32LE(8)).catch(() => {})
  })
  x.tell(CHANGE_WINDOW_ATTRIBUTES, [x.root, EVENT_MASK, EVENTS_OF_CHILDREN])

  return async (mark) => free(x, await new Promise((resolve) => awaited.set(mark, resolve)))
}

async function free(x: XDisplay, window: number): Promise<FreeWindow> {
  x.tell(CHANGE_WINDOW_ATTRIBUTES, [window, UNMANAGED, 1])
  const shown = (await x.ask(GET_WINDOW_ATTRIBUTES, [window]))[26] !== 0
  if (shown) {
    // Too late: the window manager lets go only of a window that leaves the screen.
    x.tell(UNMAP_WINDOW, [window])
    x.tell(MAP_WINDOW, [window])
  }

  /** Who had the focus: a window that the manager knows, else any. Settles when the focus has been taken. */
  let before = Promise.resolve({ active: 0, focus: 0 })
  const take = async (known: { active: number; focus: number }) => {
    const [active, holder] = await Promise.all([x.property(x.root, '_NET_ACTIVE_WINDOW'), x.ask(GET_INPUT_FOCUS, [])])
    const focus = holder.readUInt32LE(8)
    setFocus(window)
    return focus === window ? known : { active: active.length >= 4 ? active.readUInt32LE(0) : 0, focus }
  }
  const setFocus = (to: number) => x.tell(SET_INPUT_FOCUS, [to, 0], THE_POINTERS_WINDOW)
  return {
    place({ x: left, y: top, width, height }) {
      x.tell(CONFIGURE_WINDOW, [window, PLACE_AND_ON_TOP, left, top, width, height, ON_TOP])
    },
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
