import type { Rect } from '#desktop'

const FAR_OUTSIDE = -100_000

const whole = (value: number, floor: number) => (Number.isFinite(value) ? Math.max(floor, Math.round(value)) : floor)

/** A rectangle of a page, in the pixels of its window and within it. */
export function clampRect(rect: Rect, content: Pick<Rect, 'width' | 'height'>, zoom: number): Rect {
  const scaled = (value: number, floor: number) => Math.round(whole(value, floor) * (zoom > 0 ? zoom : 1))
  const [x, y] = [scaled(rect.x, FAR_OUTSIDE), scaled(rect.y, FAR_OUTSIDE)]
  const corner = { x: Math.max(x, 0), y: Math.max(y, 0) }
  const width = Math.min(x + scaled(rect.width, 0), content.width) - corner.x
  const height = Math.min(y + scaled(rect.height, 0), content.height) - corner.y
  return width > 0 && height > 0 ? { ...corner, width, height } : { ...corner, width: 0, height: 0 }
}

export const sameRect = (a: Rect | undefined, b: Rect): boolean =>
  a?.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
