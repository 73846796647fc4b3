import type { Display } from '#desktop'
import { clamp } from '#shared/base'
import type { Box, Point, Scale } from '#shared/screenshots'

export interface Size {
  width: number
  height: number
}

/** One display during a session. */
export interface DisplayGeom extends Scale {
  id: number
  bounds: Box
}

/** The display's size in its own pixels, as the system tells it. */
const physSize = ({ bounds, scaleFactor }: Display): Size => ({
  width: Math.round(bounds.width * scaleFactor),
  height: Math.round(bounds.height * scaleFactor),
})

/** The picture that was taken decides about the scale: it may have another size than the system says. */
export function geomOf(display: Display, { width, height } = physSize(display)): DisplayGeom {
  const { x, y, width: w, height: h } = display.bounds
  return { id: display.id, bounds: { x, y, w, h }, sx: w > 0 ? width / w : 1, sy: h > 0 ? height / h : 1 }
}

const contains = ({ x, y, w, h }: Box, point: Point): boolean =>
  point.x >= x && point.x < x + w && point.y >= y && point.y < y + h

type Placed = Pick<DisplayGeom, 'bounds'>

const displayAt = <D extends Placed>(point: Point, displays: readonly D[]): D | undefined =>
  displays.find(({ bounds }) => contains(bounds, point))

/** The square of the way from the point to the nearest one of the display. */
function distance(point: Point, { bounds: { x, y, w, h } }: Placed): number {
  const beyond = (at: number, from: number, length: number) => Math.max(from - at, 0, at - from - length)
  return beyond(point.x, x, w) ** 2 + beyond(point.y, y, h) ** 2
}

const nearestDisplay = <D extends Placed>(point: Point, displays: readonly D[]): D | undefined =>
  displays.toSorted((a, b) => distance(point, a) - distance(point, b))[0]

export const displayForPoint = <D extends Placed>(point: Point, displays: readonly D[]): D | undefined =>
  displayAt(point, displays) ?? nearestDisplay(point, displays)

/** Rounds the edges, not the size: regions that share an edge on the screen share it in the picture. */
export function toPixels({ x, y, w, h }: Box, { bounds, sx, sy }: DisplayGeom): Box {
  const left = Math.round((x - bounds.x) * sx)
  const top = Math.round((y - bounds.y) * sy)
  return {
    x: left,
    y: top,
    w: Math.round((x + w - bounds.x) * sx) - left,
    h: Math.round((y + h - bounds.y) * sy) - top,
  }
}

/** The part of the region that the display's picture shows. */
export function dipRectToPx(rect: Box, geom: DisplayGeom, size?: Size): Box {
  const width = size?.width ?? Math.round(geom.bounds.w * geom.sx)
  const height = size?.height ?? Math.round(geom.bounds.h * geom.sy)
  const wanted = toPixels(rect, geom)
  const [x, y] = [clamp(wanted.x, 0, width), clamp(wanted.y, 0, height)]
  return {
    x,
    y,
    w: clamp(wanted.x + wanted.w, x, width) - x,
    h: clamp(wanted.y + wanted.h, y, height) - y,
  }
}
