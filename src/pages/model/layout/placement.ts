import { clamp } from '#shared/base'
import type { PaneGeom } from '#shared/window/state'
import { freeRects, overlap } from './free-space.ts'
import { type AreaBounds, paneSizeFor, type Rect, type Size, type TermMetrics, termMetrics, usable } from './metrics.ts'

/** Free space kept between canvas windows. */
export const GAP = 24
/** Free space kept along the canvas's edge. */
const MARGIN = 12
/** Offset of a window that covers others: the title bar below stays in reach. */
const STEP = 36
/** Where placement starts on a canvas without a measured size. */
const ORIGIN = { x: 40, y: 40 }
/** Going back against the reading direction costs this much more. */
const BACKWARDS = 1.5
/** A new line is taken only when the place beside the anchor is farther off than this. */
const NEW_LINE = 2 * GAP
/** Rather a window cut to this share of its size than one that covers others. */
const LEAST_SHARE = 0.66
const MAX_CELLS = 6

const largestDefault = (m: TermMetrics): Size => paneSizeFor(100, 30, m)
const smallestDefault = (m: TermMetrics): Size => paneSizeFor(60, 14, m)
/** The cell of the imagined canvas grid, and a comfortable window. */
const referenceSize = (m: TermMetrics): Size => paneSizeFor(80, 20, m)

/** Length of a window when the canvas is thought of as two to six cells of at least the reference length. */
function cellLength(length: number, reference: number): number {
  let cells = 2
  while (cells < MAX_CELLS && (length - GAP * cells) / (cells + 1) >= reference) cells++
  return Math.floor((length - GAP * (cells - 1)) / cells)
}

function defaultSize(area: Rect, m: TermMetrics): Size {
  const reference = referenceSize(m)
  const least = smallestDefault(m)
  const most = largestDefault(m)
  return {
    w: clamp(cellLength(area.w, reference.w), least.w, most.w),
    h: clamp(cellLength(area.h, reference.h), least.h, most.h),
  }
}

/** The place of a new window: free space next to the anchor, like the next word of a text, else a cascade. */
export function placeCanvasPane(
  existing: readonly PaneGeom[],
  size?: Size | null,
  b?: AreaBounds | null,
  anchor: Rect | undefined = existing.at(-1),
  m: TermMetrics = termMetrics(),
): PaneGeom {
  const z = Math.max(0, ...existing.map((geom) => geom.z)) + 1
  if (!usable(b)) {
    const { w, h } = size ?? largestDefault(m)
    return { ...placeUnbounded(existing, w, h, anchor), z }
  }
  const area = {
    x: MARGIN,
    y: MARGIN,
    w: Math.max(1, b.width - 2 * MARGIN),
    h: Math.max(1, b.height - 2 * MARGIN),
  }
  const wanted = size ?? defaultSize(area, m)
  return {
    ...(placeInFreeSpace(existing, area, wanted, size, anchor, m) ?? cascade(existing, area, wanted, anchor)),
    z,
  }
}

function placeInFreeSpace(
  existing: readonly PaneGeom[],
  area: Rect,
  wanted: Size,
  given: Size | null | undefined,
  anchor: Rect | undefined,
  m: TermMetrics,
): Rect | undefined {
  const reference = referenceSize(m)
  const good = given ?? { w: Math.min(wanted.w, reference.w), h: Math.min(wanted.h, reference.h) }
  const full = given ?? smallestDefault(m)
  const leastW = Math.min(Math.round(full.w * LEAST_SHARE), area.w)
  const leastH = Math.min(Math.round(full.h * LEAST_SHARE), area.h)
  const taken = existing.map(({ x, y, w, h }) => ({ x: x - GAP, y: y - GAP, w: w + 2 * GAP, h: h + 2 * GAP }))
  const free = freeRects(area, taken).filter((rect) => rect.w >= leastW && rect.h >= leastH)
  const roomy = free.filter((rect) => rect.w >= good.w && rect.h >= good.h)
  const offers = (roomy.length > 0 ? roomy : free).map((rect) => offer(rect, area, wanted, anchor))
  return offers.sort((a, b) => a.cost - b.cost || a.rect.y - b.rect.y || a.rect.x - b.rect.x)[0]?.rect
}

/** The best place that a free rect has for the window: beside the anchor, or at the start of the next line. */
function offer(free: Rect, area: Rect, wanted: Size, anchor: Rect | undefined): { rect: Rect; cost: number } {
  const o = anchor ?? { x: area.x - GAP, y: area.y, w: 0, h: 0 }
  const w = Math.min(wanted.w, free.w)
  const h = Math.min(wanted.h, free.h)
  const into = (x: number, y: number) => {
    const rect = { x: clamp(x, free.x, free.x + free.w - w), y: clamp(y, free.y, free.y + free.h - h), w, h }
    return { rect, left: x - rect.x, up: y - rect.y, distance: Math.hypot(x - rect.x, y - rect.y) }
  }
  const beside = into(o.x + o.w + GAP, o.y)
  const besideCost = beside.distance * (beside.left > 1 || beside.up > 1 ? BACKWARDS : 1)
  const below = into(area.x, o.y + o.h + GAP)
  const belowCost = below.distance * (below.up > 1 ? BACKWARDS : 1) + NEW_LINE
  return besideCost <= belowCost ? { rect: beside.rect, cost: besideCost } : { rect: below.rect, cost: belowCost }
}

/** A full canvas: the window covers others, its corner a step away from every other corner. */
function cascade(existing: readonly PaneGeom[], area: Rect, wanted: Size, anchor: Rect | undefined): Rect {
  const w = Math.min(wanted.w, area.w)
  const h = Math.min(wanted.h, area.h)
  const farX = Math.max(area.x, area.x + area.w - w)
  const farY = Math.max(area.y, area.y + area.h - h)
  const next = { x: (anchor ?? area).x + STEP, y: (anchor ?? area).y + STEP }
  const beyond = next.x > farX || next.y > farY
  const x0 = clamp(beyond ? area.x : next.x, area.x, farX)
  const y0 = clamp(beyond ? area.y : next.y, area.y, farY)
  const clashes = (x: number, y: number): boolean =>
    existing.some((geom) => Math.abs(geom.x - x) < STEP / 2 && Math.abs(geom.y - y) < STEP / 2)

  for (let x = x0, y = y0; x <= farX && y <= farY; x += STEP, y += STEP) {
    if (!clashes(x, y)) return { x, y, w, h }
  }
  let best = { x: x0, y: y0, score: Number.POSITIVE_INFINITY }
  for (const x of lattice(x0, area.x, farX)) {
    for (const y of lattice(y0, area.y, farY)) {
      const score = Math.hypot(x - x0, y - y0) * (x < x0 || y < y0 ? BACKWARDS : 1)
      if (score < best.score && !clashes(x, y)) best = { x, y, score }
    }
  }
  return { x: best.x, y: best.y, w, h }
}

/** The steps from a start down to the low end, then up to the high end. */
function lattice(start: number, low: number, high: number): number[] {
  const steps: number[] = []
  for (let at = start; at >= low; at -= STEP) steps.push(at)
  for (let at = start + STEP; at <= high; at += STEP) steps.push(at)
  return steps
}

/** The least covering place on a canvas of unknown size, the nearest to the anchor among equals. */
function placeUnbounded(existing: readonly Rect[], w: number, h: number, anchor?: Rect | null): Rect {
  const edges = (start: number, at: (rect: Rect) => number, length: (rect: Rect) => number, own: number) =>
    new Set([
      start,
      0,
      ...existing.flatMap((rect) => {
        const from = at(rect)
        const to = from + length(rect)
        return [from, to - own, to + GAP, from - own - GAP, to, from - own].map((value) => Math.max(0, value))
      }),
    ])
  const xs = edges(
    ORIGIN.x,
    (rect) => rect.x,
    (rect) => rect.w,
    w,
  )
  const ys = edges(
    ORIGIN.y,
    (rect) => rect.y,
    (rect) => rect.h,
    h,
  )
  const near = anchor ?? ORIGIN
  let best: { rect: Rect; score: readonly number[] } | undefined
  for (const x of xs) {
    for (const y of ys) {
      const rect = { x, y, w, h }
      const covered = (gap: number) => existing.reduce((sum, other) => sum + overlap(rect, other, gap), 0)
      const score = [covered(0), covered(GAP), (x - near.x) ** 2 + (y - near.y) ** 2]
      if (!best || less(score, best.score)) best = { rect, score }
    }
  }
  return best?.rect ?? { ...ORIGIN, w, h }
}

function less(a: readonly number[], b: readonly number[]): boolean {
  const at = a.findIndex((value, i) => value !== b[i])
  return at >= 0 && a[at]! < b[at]!
}
