import { SEND_EVENT, TO_WINDOW_MANAGER, type XDisplay } from '../protocol/x11.ts'
import type { Rect } from '../types.ts'

/** Offsets and numbers below are those of the X protocol, version 11. */
const CHANGE_WINDOW_ATTRIBUTES = 2
const GET_WINDOW_ATTRIBUTES = 3
const MAP_WINDOW = 8
const UNMAP_WINDOW = 10
const CONFIGURE_WINDOW = 12
const QUERY_TREE = 15
const SET_INPUT_FOCUS = 42
const GET_INPUT_FOCUS = 43

const UNMANAGED = 1 << 9
const EVENT_MASK = 1 << 11
const EVENTS_OF_ITS_OWN = 1 << 17
const EVENTS_OF_CHILDREN = 1 << 19
const PLACE_AND_ON_TOP = 0b1001111
const ON_TOP = 0
const CREATED = 16
const DESTROYED = 17
const LEFT_SCREEN = 18
const GOT_PARENT = 21
const THE_POINTERS_WINDOW = 1
/** In a request to the window manager: "the user wants it". */
const BY_THE_USER = 2

/** The browser names a new window at once, though not in the same breath, and a busy machine takes its time. */
const NAME_WAIT_MS = 5000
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
    const end = Date.now() + NAME_WAIT_MS
    while (awaited.size > 0 && Date.now() < end) {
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
  let placement: number[] = []
  const applyPlacement = () => {
    if (placement.length > 0) x.tell(CONFIGURE_WINDOW, [window, PLACE_AND_ON_TOP, ...placement, ON_TOP])
  }
  /** The window manager was quicker: it lets go of a window that leaves the screen, and of no other. */
  const takeBack = () => {
    x.tell(UNMAP_WINDOW, [window])
    x.tell(SEND_EVENT, [x.root, TO_WINDOW_MANAGER, LEFT_SCREEN, x.root, window, 0, 0, 0, 0, 0])
    x.tell(MAP_WINDOW, [window])
  }
  const stopListening = x.onEvent((event) => {
    if (event.readUInt32LE(8) !== window) return
    if (event[0] === DESTROYED) stopListening()
    if (event[0] !== GOT_PARENT) return
    const isFree = event.readUInt32LE(12) === x.root
    if (isFree) applyPlacement()
    else takeBack()
  })
  x.tell(CHANGE_WINDOW_ATTRIBUTES, [window, UNMANAGED | EVENT_MASK, 1, EVENTS_OF_ITS_OWN])
  const [attributes, tree] = await Promise.all([x.ask(GET_WINDOW_ATTRIBUTES, [window]), x.ask(QUERY_TREE, [window])])
  if (attributes[26] !== 0 || tree.readUInt32LE(12) !== x.root) takeBack()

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
      placement = [left, top, width, height]
      applyPlacement()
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
