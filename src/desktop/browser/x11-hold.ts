import { type XDisplay, XEvent, XMask, XRequest } from '../protocol/x11.ts'
import type { Rect } from '../types.ts'

/** Beyond every screen. A page whose window stands there goes on drawing as if it were seen. */
export const OUT_OF_SIGHT = -10_000

/** Bits of ChangeWindowAttributes and ConfigureWindow. */
const OVERRIDE_REDIRECT = 1 << 9
const LEFT_ONLY = 0b1
const PLACE = 0b1111
const PLACE_AND_ON_TOP = 0b1001111
const ON_TOP = 0
/** In the answer to GetWindowAttributes; 0 is unmapped. */
const MAP_STATE_AT = 26
/** In the answer to QueryTree. */
const CHILDREN_AT = 32

/** A window of the browser that the window manager has not heard of (override-redirect); at first out of sight. */
export interface HeldWindow {
  readonly x: XDisplay
  readonly id: number
  /** Resolves when the window manager has been told to let go of it, should it have been quicker. */
  readonly outOfSight: Promise<void>
  /** In device pixels; also brings it above all others. */
  place(bounds: Rect): void
  /** Unmaps it, moves it to `bounds` and ends the hold: mapped again, it is a new window to the window manager. */
  release(bounds: Rect): void
}

/**
 * Holds the next window whose WM_CLASS contains the mark. Call the result once the browser has opened that window:
 * it ends the wait, and gives undefined when that is no X11 window (Wayland).
 */
export type HoldWindow = (mark: string) => () => Promise<HeldWindow | undefined>

/** The browser maps a window before it has drawn anything, white and at a place of its own choice. Nobody shall see that. */
export function holdWindows(x: XDisplay): HoldWindow {
  const awaited = new Map<string, HeldWindow | undefined>()
  /** New windows of any program that have no WM_CLASS yet. */
  const unnamed = new Set<number>()

  const readName = async (window: number) => {
    // A window that is gone again has no name.
    const name = await x.property(window, 'WM_CLASS').catch(() => undefined)
    if (name?.length === 0 || !unnamed.delete(window)) return
    const mark = [...awaited.keys()].find((each) => name?.includes(each))
    if (mark === undefined) x.listenTo(window, 0)
    else awaited.set(mark, hold(x, window))
  }
  x.onEvent((event) => {
    if (event[0] === XEvent.created && awaited.size > 0) {
      const window = event.readUInt32LE(8)
      unnamed.add(window)
      x.listenTo(window, XMask.properties)
      void readName(window)
    } else if (event[0] === XEvent.property && unnamed.has(event.readUInt32LE(4))) void readName(event.readUInt32LE(4))
  })
  // One mask serves the whole connection: the root's own size and properties are for those who follow the screens.
  x.listenTo(x.root, XMask.children | XMask.structure | XMask.properties)
  // Asked for now, so that no round trip is spent on it while the browser is about to map a window.
  x.atom('WM_CLASS').catch(() => {})

  /** On a busy machine the browser may have shown its window before anything was heard here. */
  const findShown = async (mark: string) => {
    const [tree, managed] = await Promise.all([
      x.ask(XRequest.queryTree, [x.root]),
      // A window manager mostly puts them into frames of its own.
      x.property(x.root, '_NET_CLIENT_LIST'),
    ])
    const windows = [...new Uint32Array(Uint8Array.from([...tree.subarray(CHILDREN_AT), ...managed]).buffer)]
    const names = await Promise.all(windows.map((window) => x.property(window, 'WM_CLASS').catch(() => undefined)))
    const found = windows.find((_, at) => names[at]?.includes(mark))
    return found === undefined ? undefined : hold(x, found)
  }

  return (mark) => {
    awaited.set(mark, undefined)
    return async () => {
      // After one round trip every window that exists has been reported. Without a server there is none to hold.
      await x.ask(XRequest.getInputFocus, []).catch(() => {})
      await Promise.all([...unnamed].map(readName))
      const held = awaited.get(mark)
      awaited.delete(mark)
      if (awaited.size === 0) {
        for (const window of unnamed) x.listenTo(window, 0)
        unnamed.clear()
      }
      return held ?? findShown(mark).catch(() => undefined)
    }
  }
}

/** `taken`: another connection to the X server has held it until now. */
export function hold(x: XDisplay, id: number, { taken = false } = {}): HeldWindow {
  let bounds: Rect | undefined
  const applyPlace = () =>
    x.tell(
      XRequest.configureWindow,
      bounds
        ? [id, PLACE_AND_ON_TOP, bounds.x, bounds.y, bounds.width, bounds.height, ON_TOP]
        : [id, LEFT_ONLY, OUT_OF_SIGHT],
    )
  /** The window manager was quicker: it lets go of a window that is withdrawn, and of no other. */
  const takeBack = () => {
    x.tell(XRequest.unmapWindow, [id])
    x.sendEvent(x.root, XMask.windowManager, [XEvent.unmapped, x.root, id])
    applyPlace()
    x.tell(XRequest.mapWindow, [id])
  }
  const stopListening = x.onEvent((event) => {
    if (event.readUInt32LE(4) !== id) return
    if (event[0] === XEvent.destroyed) stopListening()
    else if (event[0] === XEvent.reparented) {
      if (event.readUInt32LE(12) === x.root) applyPlace()
      else takeBack()
    } else if (event[0] === XEvent.configured) {
      // The browser has moved it to where it thinks that it belongs.
      if ((bounds?.x ?? OUT_OF_SIGHT) === OUT_OF_SIGHT && event.readInt16LE(16) !== OUT_OF_SIGHT) applyPlace()
    }
  })
  x.tell(XRequest.changeWindowAttributes, [id, OVERRIDE_REDIRECT, 1])
  x.listenTo(id, XMask.structure | XMask.properties)
  applyPlace()
  const check = async () => {
    const [attributes, tree] = await Promise.all([
      x.ask(XRequest.getWindowAttributes, [id]),
      x.ask(XRequest.queryTree, [id]),
    ])
    if (attributes[MAP_STATE_AT] !== 0 || tree.readUInt32LE(12) !== x.root) takeBack()
  }
  // The window may be gone already.
  const outOfSight = taken ? Promise.resolve() : check().catch(() => {})

  return {
    x,
    id,
    outOfSight,
    place(wanted) {
      bounds = wanted
      applyPlace()
      // The browser's own request may have gone to the window manager, which dropped it on finding the window held.
      x.tell(XRequest.mapWindow, [id])
    },
    release(last) {
      stopListening()
      x.tell(XRequest.unmapWindow, [id])
      // While still held: a slow window manager would leave it at OUT_OF_SIGHT long enough for that to be saved.
      x.tell(XRequest.configureWindow, [id, PLACE, last.x, last.y, last.width, last.height])
      x.tell(XRequest.changeWindowAttributes, [id, OVERRIDE_REDIRECT, 0])
    },
  }
}
