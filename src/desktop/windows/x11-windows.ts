import { connectX, type XDisplay } from '../protocol/x11.ts'
import { catchWindows, type FreeWindow } from './x11-free.ts'

const REMOVE = 0
const ADD = 1
/** In the record of size hints: "the smallest size is given", "the proportions are given". */
const HAS_MINIMUM = 16
const HAS_ASPECT = 128
/** Proportions are fractions of whole numbers. */
const ASPECT_UNIT = 10_000
const SIZE_HINTS_WORDS = 18
const FIND_TRIES = 20
const FIND_PAUSE_MS = 50

export interface SizeLimits {
  width: number
  height: number
  /** width divided by height */
  aspect?: number
}

/** What the window manager does for a window and the browser cannot ask it for. */
export interface WindowHints {
  /** Height of what the window manager draws above the window. */
  titleBar(): Promise<number>
  limitSize(limits: SizeLimits): Promise<void>
  attention(on: boolean): Promise<void>
}

export interface WindowManager {
  /** The window whose first document had this mark. */
  hintsOf(mark: string): Promise<WindowHints | undefined>
  /** Takes the next window whose first document has this mark before the window manager does. */
  catchWindow(mark: string): Promise<FreeWindow>
  close(): void
}

async function find(x: XDisplay, mark: string): Promise<number | undefined> {
  const list = await x.property(x.root, '_NET_CLIENT_LIST')
  for (let at = 0; at < list.length; at += 4) {
    const window = list.readUInt32LE(at)
    // A window that has closed meanwhile has no properties.
    const instance = await x.property(window, 'WM_CLASS').catch(() => Buffer.alloc(0))
    if (instance.includes(mark)) return window
  }
}

export async function connectWindowManager(): Promise<WindowManager | undefined> {
  const x = await connectX().catch(() => undefined)
  if (!x) return
  return {
    catchWindow: catchWindows(x),
    async hintsOf(mark) {
      let window = await find(x, mark)
      for (let tries = 0; !window && tries < FIND_TRIES; tries++) {
        await new Promise((done) => setTimeout(done, FIND_PAUSE_MS))
        window = await find(x, mark)
      }
      if (!window) return
      const here = window
      return {
        async titleBar() {
          const [, , top = 0] = new Uint32Array(new Uint8Array(await x.property(here, '_NET_FRAME_EXTENTS')).buffer)
          return top
        },
        async limitSize({ width, height, aspect }) {
          const hints = Array<number>(SIZE_HINTS_WORDS).fill(0)
          hints.splice(0, 1, HAS_MINIMUM | (aspect ? HAS_ASPECT : 0))
          hints.splice(5, 2, width, height)
          if (aspect) {
            const ratio = [Math.round(aspect * ASPECT_UNIT), ASPECT_UNIT]
            hints.splice(11, 4, ...ratio, ...ratio)
          }
          await x.setProperty(here, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
        },
        async attention(on) {
          const state = await x.atom('_NET_WM_STATE_DEMANDS_ATTENTION')
          await x.tellWindowManager(here, '_NET_WM_STATE', [on ? ADD : REMOVE, state, 0, 1])
        },
      }
    },
    close: () => x.close(),
  }
}
