import { join } from 'node:path'
import type { DesktopWindow, Displays, Rect } from '#desktop'
import { atomicJsonFile } from '#shared/platform'

/** Debounces saves, so that dragging a window causes one write. */
export const GEOMETRY_SAVE_DELAY_MS = 800

const MIN_W = 320
const MIN_H = 200
const POPOUT_MIN_W = 640
const POPOUT_MIN_H = 480
/** This much of a tall window must be on a display, so that the user can grab it. */
const VISIBLE_HEIGHT = 200

interface Placed {
  x?: number
  y?: number
  width: number
  height: number
}

export interface WindowState extends Placed {
  maximized: boolean
  fullScreen: boolean
}

interface PopoutState extends Rect {
  maximized: boolean
}

export interface SavedPopoutState {
  workspaceId: string
  maximized: boolean
  /** Absent when the saved place is on no display any more. */
  bounds?: Rect
}

const DEFAULT_STATE: WindowState = { width: 1320, height: 860, maximized: false, fullScreen: false }

const whole = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : undefined

function normalize(value: unknown): WindowState {
  const raw = value as Partial<Record<keyof WindowState, unknown>>
  const [x, y] = [whole(raw.x), whole(raw.y)]
  return {
    ...(x !== undefined && { x }),
    ...(y !== undefined && { y }),
    width: Math.max(MIN_W, whole(raw.width) ?? DEFAULT_STATE.width),
    height: Math.max(MIN_H, whole(raw.height) ?? DEFAULT_STATE.height),
    maximized: raw.maximized === true,
    fullScreen: raw.fullScreen === true,
  }
}

type Popouts = Record<string, PopoutState>

function normalizePopouts(value: unknown): Popouts {
  const entries = Object.entries(value as Record<string, Partial<Record<keyof PopoutState, unknown>> | null>)
  return Object.fromEntries(
    entries.flatMap(([id, raw]) => {
      const [x, y, width, height] = [raw?.x, raw?.y, raw?.width, raw?.height].map(whole)
      if (!id || x === undefined || y === undefined || width === undefined || height === undefined) return []
      const size = { width: Math.max(POPOUT_MIN_W, width), height: Math.max(POPOUT_MIN_H, height) }
      return [[id, { x, y, ...size, maximized: raw?.maximized === true }]]
    }),
  )
}

/** The state without its position when too little of the window would show on any display. */
export function fitState<T extends Placed>(state: T, workAreas: readonly Rect[]): T {
  const { x, y, width, height } = state
  const visible = workAreas.some((area) => {
    if (x === undefined || y === undefined) return false
    const across = Math.min(x + width, area.x + area.width) - Math.max(x, area.x)
    const down = Math.min(y + height, area.y + area.height) - Math.max(y, area.y)
    return across >= width / 2 && down >= Math.min(height / 2, VISIBLE_HEIGHT)
  })
  if (visible) return state
  const { x: _x, y: _y, ...unplaced } = state
  return unplaced as T
}

/** Where the windows of a profile stood, kept in its user-data folder. */
export function createWindowPlaces({ folder, displays }: { folder: string; displays: Displays }) {
  const mainFile = atomicJsonFile<WindowState>(join(folder, 'window-state.json'), {
    fallback: () => DEFAULT_STATE,
    normalize,
    debounceMs: GEOMETRY_SAVE_DELAY_MS,
  })
  const popoutFile = atomicJsonFile<Popouts>(join(folder, 'popout-windows.json'), {
    fallback: () => ({}),
    normalize: normalizePopouts,
    debounceMs: GEOMETRY_SAVE_DELAY_MS,
  })
  let readPopouts: Popouts | undefined
  const popouts = (): Popouts => {
    readPopouts ??= popoutFile.loadSync()
    return readPopouts
  }

  const workAreas = () => displays.list().map(({ workArea }) => workArea)

  return {
    loadMain: (): WindowState => fitState(mainFile.loadSync(), workAreas()),

    trackMain(window: DesktopWindow): void {
      let last: WindowState | undefined
      const snapshot = () => {
        // Quitting minimises the windows, and a minimised one no longer tells how it stood.
        if (window.isDestroyed() || window.isMinimized()) return
        last = { ...window.normalBounds(), maximized: window.isMaximized(), fullScreen: window.isFullScreen() }
        mainFile.save(last)
      }
      // A closed window cannot be asked any more: its last event must have recorded the geometry.
      const events = ['resize', 'move', 'maximize', 'unmaximize', 'enterFullScreen', 'leaveFullScreen'] as const
      for (const event of events) window.on(event, snapshot)
      window.on('closed', () => {
        if (last) void mainFile.keep(last)
      })
    },

    /** Resolves when the places of all windows are on disk. */
    settled: async (): Promise<void> => {
      await Promise.all([mainFile.flush(), popoutFile.flush()])
    },

    loadPopouts: (): SavedPopoutState[] => {
      const areas = workAreas()
      return Object.entries(popouts()).map(([workspaceId, { maximized, ...bounds }]) => {
        const placed = fitState<Placed>(bounds, areas).x !== undefined
        return { workspaceId, maximized, ...(placed && { bounds }) }
      })
    },

    trackPopout(workspaceId: string, window: DesktopWindow): void {
      const snapshot = () => {
        if (window.isDestroyed()) return
        readPopouts = { ...popouts(), [workspaceId]: { ...window.normalBounds(), maximized: window.isMaximized() } }
        popoutFile.save(readPopouts)
      }
      snapshot()
      for (const event of ['resize', 'move'] as const) window.on(event, snapshot)
    },

    forgetPopout(workspaceId: string): void {
      const { [workspaceId]: _, ...others } = popouts()
      readPopouts = others
      popoutFile.save(others)
    },
  }
}
