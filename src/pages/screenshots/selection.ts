import { RESIZE_CURSORS, type ResizeHandle } from '#pages/kit/ui'
import { clamp } from '#shared/base'
import type { Box, Point, Scale } from '#shared/screenshots'

export type Zone = ResizeHandle | 'inside'

const TOLERANCE = 8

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
  dir: ResizeHandle,
  s: Box,
  dx: number,
  dy: number,
  b: Box,
  { square = false }: { square?: boolean } = {},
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
  return { ...sized, w: Math.max(sized.w, 1), h: Math.max(sized.h, 1) }
}

/** What a press at the point would take hold of. */
export function handleAt(s: Box, p: Point): Zone | undefined {
  const near = (a: number, b: number) => Math.abs(a - b) <= TOLERANCE
  const [right, bottom] = [s.x + s.w, s.y + s.h]
  const [atLeft, atRight, atTop, atBottom] = [near(p.x, s.x), near(p.x, right), near(p.y, s.y), near(p.y, bottom)]
  if (atLeft && atTop) return 'nw'
  if (atRight && atTop) return 'ne'
  if (atLeft && atBottom) return 'sw'
  if (atRight && atBottom) return 'se'
  const alongWidth = p.x >= s.x - TOLERANCE && p.x <= right + TOLERANCE
  const alongHeight = p.y >= s.y - TOLERANCE && p.y <= bottom + TOLERANCE
  if (atTop && alongWidth) return 'n'
  if (atBottom && alongWidth) return 's'
  if (atLeft && alongHeight) return 'w'
  if (atRight && alongHeight) return 'e'
  if (p.x > s.x && p.x < right && p.y > s.y && p.y < bottom) return 'inside'
}

export function cursorFor(zone: Zone | undefined): string {
  if (!zone) return 'crosshair'
  return zone === 'inside' ? 'move' : RESIZE_CURSORS[zone]
}

/** Rounds the edges, not the size, as the picture is cut. */
export const physSize = ({ x, y, w, h }: Box, { sx, sy }: Scale): { width: number; height: number } => ({
  width: Math.round((x + w) * sx) - Math.round(x * sx),
  height: Math.round((y + h) * sy) - Math.round(y * sy),
})

/** The same rectangle, measured from another point. */
export const shifted = <B extends Box>(box: B, { x, y }: Point, sign: 1 | -1): B => ({
  ...box,
  x: box.x + sign * x,
  y: box.y + sign * y,
})

export const contains = ({ x, y, w, h }: Box, p: Point): boolean => p.x >= x && p.x < x + w && p.y >= y && p.y < y + h
