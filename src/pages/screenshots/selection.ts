import type { Box, Point, Scale } from '#shared/screenshots'

export type Handle = 'nw' | 'ne' | 'sw' | 'se' | 'n' | 's' | 'w' | 'e'
export type Zone = Handle | 'inside'

const TOLERANCE = 8

const clamp = (value: number, from: number, to: number) => Math.max(from, Math.min(value, to))

/** The rectangle between two points. */
export const normalize = (a: Point, b: Point): Box => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(a.x - b.x),
  h: Math.abs(a.y - b.y),
})

const clampToBounds = (s: Box, b: Box): Box => ({
  ...s,
  x: Math.max(b.x, Math.min(s.x, b.x + b.w - s.w)),
  y: Math.max(b.y, Math.min(s.y, b.y + b.h - s.h)),
})

export const moveSel = (s: Box, dx: number, dy: number, b: Box): Box =>
  clampToBounds({ ...s, x: s.x + dx, y: s.y + dy }, b)

/** An edge that is dragged past the opposite one turns the selection over. */
export function resizeSel(
  dir: Handle,
  s: Box,
  dx: number,
  dy: number,
  b: Box,
  { square = false, minPx = 1 }: { square?: boolean; minPx?: number } = {},
): Box {
  const [west, north] = [dir.includes('w'), dir.includes('n')]
  const inWidth = (x: number) => clamp(x, b.x, b.x + b.w)
  const inHeight = (y: number) => clamp(y, b.y, b.y + b.h)
  const left = inWidth(s.x + (west ? dx : 0))
  const right = inWidth(s.x + s.w + (dir.includes('e') ? dx : 0))
  const top = inHeight(s.y + (north ? dy : 0))
  const bottom = inHeight(s.y + s.h + (dir.includes('s') ? dy : 0))
  const sized = normalize({ x: left, y: top }, { x: right, y: bottom })
  if (square) {
    const side = Math.max(sized.w, sized.h)
    if (west) sized.x += sized.w - side
    if (north) sized.y += sized.h - side
    sized.w = side
    sized.h = side
  }
  return { ...sized, w: Math.max(sized.w, minPx), h: Math.max(sized.h, minPx) }
}

/** What a press at the point would take hold of. */
export function handleAt(s: Box, p: Point, tolerance = TOLERANCE): Zone | undefined {
  const near = (a: number, b: number) => Math.abs(a - b) <= tolerance
  const [right, bottom] = [s.x + s.w, s.y + s.h]
  const [atLeft, atRight, atTop, atBottom] = [near(p.x, s.x), near(p.x, right), near(p.y, s.y), near(p.y, bottom)]
  if (atLeft && atTop) return 'nw'
  if (atRight && atTop) return 'ne'
  if (atLeft && atBottom) return 'sw'
  if (atRight && atBottom) return 'se'
  const alongWidth = p.x >= s.x - tolerance && p.x <= right + tolerance
  const alongHeight = p.y >= s.y - tolerance && p.y <= bottom + tolerance
  if (atTop && alongWidth) return 'n'
  if (atBottom && alongWidth) return 's'
  if (atLeft && alongHeight) return 'w'
  if (atRight && alongHeight) return 'e'
  if (p.x > s.x && p.x < right && p.y > s.y && p.y < bottom) return 'inside'
}

const CURSORS: Record<Zone, string> = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
  inside: 'move',
}

export const cursorFor = (zone: Zone | undefined): string => (zone ? CURSORS[zone] : 'crosshair')

/** Rounds the edges, not the size, as the picture is cut. */
export const physSize = ({ x, y, w, h }: Box, { sx, sy }: Scale): { width: number; height: number } => ({
  width: Math.round((x + w) * sx) - Math.round(x * sx),
  height: Math.round((y + h) * sy) - Math.round(y * sy),
})

/** The same rectangle, measured from another point. */
export const shifted = (box: Box, { x, y }: Point, sign: 1 | -1): Box => ({
  ...box,
  x: box.x + sign * x,
  y: box.y + sign * y,
})

export const contains = ({ x, y, w, h }: Box, p: Point): boolean => p.x >= x && p.x < x + w && p.y >= y && p.y < y + h
