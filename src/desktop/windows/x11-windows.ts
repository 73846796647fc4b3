import { withDeadline } from '#shared/base'
import type { Target } from '../browser/engine.ts'
import { type HeldWindow, OUT_OF_SIGHT } from '../browser/x11-hold.ts'
import { type XDisplay, XEvent, XRequest, type XValue } from '../protocol/x11.ts'
import type { Displays, Rect } from '../types.ts'
import { windowIcon } from './icon.ts'

/** Instance and class, the same for all our windows: docks and the user's window rules go by them. */
const WM_CLASS = 'yeltocode\0YeltoCode\0'
/** Without a window manager nobody answers. */
const WINDOW_MANAGER_MS = 250

const BACKGROUND_PIXEL = 1 << 1
/** In WM_NORMAL_HINTS: which fields are given. With static gravity a position is that of the content, not of the frame. */
const HAS_POSITION = 0b101
const HAS_MINIMUM = 1 << 4
const HAS_ASPECT = 1 << 7
const HAS_GRAVITY = 1 << 9
const STATIC_GRAVITY = 10
/** Proportions are fractions of whole numbers. */
const ASPECT_UNIT = 10_000
/** WM_HINTS: takes input, begins as an icon. */
const BEGINS_MINIMIZED = [0b11, 1, 3, 0, 0, 0, 0, 0, 0]

const FULL_SCREEN = '_NET_WM_STATE_FULLSCREEN'
const STATE_ATOMS = {
  normal: [],
  minimized: [],
  maximized: ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ'],
  fullscreen: [FULL_SCREEN],
}

export type WindowState = keyof typeof STATE_ATOMS

export interface SizeLimits {
  width: number
  height: number
  /** width divided by height */
  aspect?: number
}

/** How thick the window manager's frame is on each side; `top` includes the title bar. */
export type Borders = Record<'left' | 'right' | 'top' | 'bottom', number>

interface Appearance {
  bounds: Rect
  /** False leaves the position to the window manager. */
  placed: boolean
  state: WindowState
  /** "#rrggbb": what the X server paints until the browser has. */
  background: string
  /** The keyboard stays with the window that has it, and nothing but a dialog covers that one. */
  inactive?: boolean
}

/** What the X server and the window manager do for a window, and the browser cannot ask them for. Sizes are the page's. */
export interface NativeWindow {
  readonly id: number
  /** All 0 until the window manager has told them. */
  borders(): Borders
  /** Lets the page lay itself out before anybody sees it. */
  resizeUnseen(size: Pick<Rect, 'width' | 'height'>): void
  /** Hands the window to the window manager, once. */
  appear(appearance: Appearance): Promise<void>
  /** A dialog, which stays above its owner. Before `appear` it may be made modal, and takes the owner's input. */
  makeDialog(owner: NativeWindow | undefined, modal: boolean): Promise<void>
  limitSize(limits: SizeLimits): Promise<void>
  attention(on: boolean): Promise<void>
  /** Bypasses the browser, which would show its own hint about leaving the full screen. */
  setFullScreen(on: boolean): Promise<void>
  isFullScreen(): boolean
  /** The one listener hears when the X server reports a move, a resize or a new state of the window. */
  onEvent(listener: () => void): void
}

/** In a request to the window manager: "the user wants it". Some heed no other. */
const BY_THE_USER = 2
const BELOW = 1

const wordsOf = (bytes: Buffer) => [...new Uint32Array(new Uint8Array(bytes).buffer)]

/** As they call themselves to X11 programs. Some say "LG3D", for the sake of old Java programs. */
const TILING = /^(?:i3|awesome|bspwm|dwm|herbstluftwm|leftwm|lg3d|qtile|spectrwm|xmonad)$/i

/** The window manager alone decides how large windows are. */
export async function isTiling(x: XDisplay | undefined): Promise<boolean> {
  // Under these two X11 programs hear of a stand-in.
  if (process.env.SWAYSOCK || process.env.HYPRLAND_INSTANCE_SIGNATURE) return true
  if (!x) return false
  const [manager] = wordsOf(await x.property(x.root, '_NET_SUPPORTING_WM_CHECK'))
  return manager !== undefined && TILING.test((await x.property(manager, '_NET_WM_NAME')).toString())
}

/** Undefined without X11: there the browser has shown the window already. */
export async function nativeWindowOf(target: Target, displays: Displays): Promise<NativeWindow | undefined> {
  const held = await target.held
  if (!held) return
  // The browser's own scale factor, or a window would change its size at each start. Older browsers do not tell it.
  const screens = await target.session.send('Emulation.getScreenInfos').catch(() => undefined)
  return manage(held, screens?.screenInfos[0]?.devicePixelRatio ?? displays.primary().scaleFactor)
}

/** Follows the properties of a window; those that are set through `keep` are put back when the browser overwrites them. */
function followProperties({ x, id }: HeldWindow) {
  const listeners = new Map<number, () => void>()
  let heard = () => {}
  const stop = x.onEvent((event) => {
    if (event.readUInt32LE(4) !== id) return
    heard()
    if (event[0] === XEvent.destroyed) stop()
    else if (event[0] === XEvent.property) listeners.get(event.readUInt32LE(8))?.()
  })
  const onChange = async (name: string, listener: () => void) => void listeners.set(await x.atom(name), listener)
  /** Each write comes back as one event. */
  const ownWrites = new Map<string, number>()
  const keep = async (name: string, type: string, value: XValue) => {
    const write = () => {
      ownWrites.set(name, (ownWrites.get(name) ?? 0) + 1)
      return x.setProperty(id, name, type, value)
    }
    await onChange(name, () => {
      const own = ownWrites.get(name) ?? 0
      if (own > 0) ownWrites.set(name, own - 1)
      else void write()
    })
    await write()
  }
  const onEvent = (listener: () => void) => {
    heard = listener
  }
  return { onChange, keep, onEvent }
}

async function manage(held: HeldWindow, scale: number): Promise<NativeWindow> {
  const { x, id } = held
  const { onChange, keep, onEvent } = followProperties(held)
  const pixels = (length: number) => Math.round(length * scale)
  const setState = async (name: string, on: boolean) =>
    x.tellWindowManager(id, '_NET_WM_STATE', [Number(on), await x.atom(name), 0, 1])

  let limits: SizeLimits = { width: 0, height: 0 }
  let positioned = false
  let owned = false
  let modal = false
  let fullScreen = false
  let borders: Borders = { left: 0, right: 0, top: 0, bottom: 0 }
  const writeSizeHints = () => {
    const { width, height, aspect } = limits
    const flags = HAS_MINIMUM | HAS_GRAVITY | (aspect ? HAS_ASPECT : 0) | (positioned ? HAS_POSITION : 0)
    const ratio = aspect ? [Math.round(aspect * ASPECT_UNIT), ASPECT_UNIT] : [0, 0]
    const hints = [
      flags,
      0,
      0,
      0,
      0,
      pixels(width),
      pixels(height),
      0,
      0,
      0,
      0,
      ...ratio,
      ...ratio,
      0,
      0,
      STATIC_GRAVITY,
    ]
    return keep('WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
  }
  const goBehindActive = async () => {
    const [active] = wordsOf(await x.property(x.root, '_NET_ACTIVE_WINDOW'))
    if (active && active !== id) await x.tellWindowManager(id, '_NET_RESTACK_WINDOW', [BY_THE_USER, active, BELOW])
  }
  const readFullScreen = async () => {
    const [states, wanted] = await Promise.all([x.property(id, '_NET_WM_STATE'), x.atom(FULL_SCREEN)])
    fullScreen = wordsOf(states).includes(wanted)
  }
  const readBorders = async () => {
    const extents = wordsOf(await x.property(id, '_NET_FRAME_EXTENTS'))
    const [left = 0, right = 0, top = 0, bottom = 0] = extents.map((side) => Math.round(side / scale))
    // A window in full screen has none; those of the normal window count.
    if (top > 0) borders = { left, right, top, bottom }
  }
  /** Resolves at the first answer. Some window managers answer late, or only once they show the window. */
  const askForFrame = () =>
    new Promise<void>((answered, reject) => {
      onChange('_NET_FRAME_EXTENTS', () => void readBorders().then(answered, reject))
        .then(() => x.tellWindowManager(id, '_NET_REQUEST_FRAME_EXTENTS', []))
        .catch(reject)
    })

  await Promise.all([
    withDeadline(askForFrame(), WINDOW_MANAGER_MS, () => {}),
    keep('WM_CLASS', 'STRING', WM_CLASS),
    // The browser says "pop-up", which tiling window managers float.
    keep('WM_WINDOW_ROLE', 'STRING', 'window'),
    keep('_NET_WM_ICON', 'CARDINAL', windowIcon()),
    // A window that is gone has no state.
    onChange('_NET_WM_STATE', () => void readFullScreen().catch(() => {})),
  ])

  return {
    id,
    borders: () => borders,
    resizeUnseen: ({ width, height }) =>
      held.place({ x: OUT_OF_SIGHT, y: 0, width: pixels(width), height: pixels(height) }),
    async appear({ bounds, placed, state, background, inactive }) {
      positioned = placed
      const names = [...STATE_ATOMS[state], ...(modal ? ['_NET_WM_STATE_MODAL'] : [])]
      const states = await Promise.all(names.map(x.atom))
      held.release({
        x: pixels(bounds.x),
        y: pixels(bounds.y),
        width: pixels(bounds.width),
        height: pixels(bounds.height),
      })
      await Promise.all([
        writeSizeHints(),
        x.setProperty(id, '_NET_WM_STATE', 'ATOM', states),
        // Says that no action of the user has opened the window.
        inactive && x.setProperty(id, '_NET_WM_USER_TIME', 'CARDINAL', [0]),
        state === 'minimized' && x.setProperty(id, 'WM_HINTS', 'WM_HINTS', BEGINS_MINIMIZED),
      ])
      // The upper byte is the opacity of a window that has one.
      x.tell(XRequest.changeWindowAttributes, [id, BACKGROUND_PIXEL, Number.parseInt(`ff${background.slice(1)}`, 16)])
      x.tell(XRequest.mapWindow, [id])
      if (inactive && !owned) await goBehindActive()
      // Metacity follows held windows too, and deletes _NET_WM_STATE when it learns of the release.
      await Promise.all(names.map((name) => setState(name, true)))
    },
    async makeDialog(owner, takesInput) {
      owned = owner !== undefined
      modal = owned && takesInput
      await Promise.all([
        keep('WM_WINDOW_ROLE', 'STRING', 'dialog'),
        keep('_NET_WM_WINDOW_TYPE', 'ATOM', [await x.atom('_NET_WM_WINDOW_TYPE_DIALOG')]),
        owner && keep('WM_TRANSIENT_FOR', 'WINDOW', [owner.id]),
      ])
    },
    limitSize(wanted) {
      limits = wanted
      return writeSizeHints()
    },
    attention: (on) => setState('_NET_WM_STATE_DEMANDS_ATTENTION', on),
    setFullScreen: (on) => setState(FULL_SCREEN, on),
    isFullScreen: () => fullScreen,
    onEvent,
  }
}
