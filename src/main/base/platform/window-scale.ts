import { join } from 'node:path'
import type { DesktopWindow, Displays, Unsubscribe } from '#desktop'
import { atomicJsonFile } from '#shared/platform'
import type { PageScale } from '#shared/window/shell'
import { GEOMETRY_SAVE_DELAY_MS } from './window-geometry.ts'

/** Below this nobody can read the page. */
const MIN_SCALE = 0.3
/** Zoom factors are whole hundredths: terminals draw again at each change. */
const STEPS = 100
/** A window a few pixels short of its reference keeps the page as it is. */
const FULL_FROM = 1 - 0.5 / STEPS
/**
 * Of the height of its display. The rest is room for the title bar, which is not known before the window has opened, and for the
 * margins that some desktops leave around windows put side by side.
 */
const BESIDE_FROM = 0.9
const MIN_W = 320
const MIN_H = 200
/** One evaluation per frame is enough for a window that is being dragged. */
const FRAME_MS = 16

export interface Size {
  width: number
  height: number
}

export interface PageScaleOptions {
  /** Asked at every evaluation. */
  enabled(): boolean
  minSize: Size
  /** The reference size outlives the process. */
  persist: boolean
}

interface Entry {
  window: DesktopWindow
  options: PageScaleOptions
  /** The content size that the page was laid out for. */
  ref?: Size
  limits?: Size & { aspect?: number }
  page: PageScale
  timer?: NodeJS.Timeout
}

const UNSCALED: PageScale = { on: false, scale: 1, dsf: 1 }

const valid = (size?: Partial<Size>): size is Size =>
  [size?.width, size?.height].every((side) => Number.isFinite(side) && Number(side) > 0)
const mapSize = (size: Size, change: (side: number, name: keyof Size) => number): Size => ({
  width: change(size.width, 'width'),
  height: change(size.height, 'height'),
})
const sameSize = (a?: Size, b?: Size) => a?.width === b?.width && a?.height === b?.height

/** Grows with the window; shrinks only to the display that the window is on, never below its present content. */
export function nextRef(ref: Size | undefined, content: Size, area: Size): Size | undefined {
  if (!valid(content)) return ref
  if (!valid(ref) || (content.width >= ref.width && content.height >= ref.height)) return mapSize(content, Math.round)
  if (!valid(area)) return ref
  return mapSize(ref, (side, name) => Math.min(side, Math.max(area[name], Math.round(content[name]))))
}

export function scaleFor(ref: Size | undefined, content: Size): number {
  if (!valid(ref) || !valid(content)) return 1
  const raw = Math.min(1, content.width / ref.width, content.height / ref.height)
  return raw > FULL_FROM ? 1 : Math.max(MIN_SCALE, Math.round(raw * STEPS) / STEPS)
}

const minSizeFor = (ref: Size): Size => ({
  width: Math.max(MIN_W, Math.round(ref.width * MIN_SCALE)),
  height: Math.max(MIN_H, Math.round(ref.height * MIN_SCALE)),
})

const normalize = (value: unknown): { ref?: Size } => {
  const { ref } = value as { ref?: Partial<Size> }
  return valid(ref) ? { ref: mapSize(ref, Math.round) } : {}
}

/** A window smaller than its reference size shows the same page as a reduced copy instead of laying it out again. */
export function createWindowScale({ folder, displays }: { folder: string; displays: Displays }) {
  const file = atomicJsonFile<{ ref?: Size }>(join(folder, 'window-scale.json'), {
    fallback: () => ({}),
    normalize,
    debounceMs: GEOMETRY_SAVE_DELAY_MS,
  })
  const entries = new Map<number, Entry>()

  const evaluate = (entry: Entry) => {
    const { window, options, ref: before, page } = entry
    if (window.isDestroyed() || window.page.isDestroyed() || window.isMinimized()) return
    const on = options.enabled()
    const content = window.contentSize()
    const display = displays.matching(window.bounds())
    const decoration = window.decorationSize()
    const room = mapSize(display.workArea, (side, name) => side - decoration[name])
    const ref = on ? nextRef(before, content, room) : undefined
    entry.ref = ref
    if (options.persist && ref && !sameSize(ref, before)) file.save({ ref })

    const fills = window.isMaximized() || window.isFullScreen()
    // As high as its display: the user has put it beside another window. A copy reduced to half the width would have letters
    // that nobody can read, and the window, held to its proportions, would leave that half of the display.
    const isBeside = valid(room) && content.height >= room.height * BESIDE_FROM
    const laidOutFor = ref && isBeside ? mapSize(ref, (side, name) => Math.min(side, options.minSize[name])) : ref
    const scale = fills ? 1 : scaleFor(laidOutFor, content)
    const min = ref ? minSizeFor(ref) : options.minSize
    const aspect = ref && !isBeside && scale < 1 ? ref.width / ref.height : undefined
    if (!sameSize(min, entry.limits) || aspect !== entry.limits?.aspect) {
      entry.limits = { ...min, aspect }
      window.limitSize(min.width, min.height, aspect)
    }

    const dsf = display.scaleFactor || 1
    if (scale === page.scale && dsf === page.dsf && on === page.on) return
    entry.page = { on, scale, dsf }
    // The page hears of it first, so that its terminals never draw at the old pixel ratio.
    window.page.send('ui:scale', entry.page)
    window.page.setZoom(scale)
  }

  const schedule = (entry: Entry) => {
    entry.timer ??= setTimeout(() => {
      entry.timer = undefined
      evaluate(entry)
    }, FRAME_MS)
  }

  const refreshWindowScales = () => {
    for (const entry of entries.values()) evaluate(entry)
  }

  return {
    attachScale(window: DesktopWindow, options: PageScaleOptions): void {
      const entry: Entry = { window, options, page: UNSCALED, ref: options.persist ? file.loadSync().ref : undefined }
      entries.set(window.id, entry)
      const events = [
        ...(['resize', 'maximize', 'unmaximize', 'enterFullScreen', 'leaveFullScreen'] as const),
        ...(['restore', 'move'] as const),
      ]
      for (const event of events) window.on(event, () => schedule(entry))
      window.page.on('navigated', () => window.page.setZoom(entry.page.scale))
      window.page.on('loaded', () => {
        window.page.setZoom(entry.page.scale)
        window.page.send('ui:scale', entry.page)
      })
      window.on('closed', () => {
        clearTimeout(entry.timer)
        entries.delete(window.id)
      })
      evaluate(entry)
    },

    /** The scale of any window, also of one without scaling, such as the notice window. */
    scaleInfo: (window: DesktopWindow): PageScale => entries.get(window.id)?.page ?? UNSCALED,

    /** Writes a reference size whose save is still delayed. */
    scaleSaved: () => file.flush().catch((error) => console.error('[window-scale] не сохранён:', error)),

    refreshWindowScales,
    hookScreenChanges: (): Unsubscribe => displays.on('changed', refreshWindowScales),
  }
}
