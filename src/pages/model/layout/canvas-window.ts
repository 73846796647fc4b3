import type { ResizeHandle } from '#pages/kit/ui'
import { type AreaBounds, type Rect, usable } from './metrics.ts'

/** The handles of a canvas window, in drawing order: the corners lie above the edges. */
export const RESIZE_HANDLES: readonly ResizeHandle[] = ['n', 's', 'e', 'w', 'ne', 'nw', 'se', 'sw']

/** The smallest window: its title bar with one button. */
export const MIN_W = 56
export const MIN_H = 36
/** How much of a window stays on the canvas, so that it can be caught and dragged back. */
const GRAB_W = 120
const GRAB_H = 30

/** A window dragged by a handle: the opposite edges stay, and the title bar can't leave the canvas at the top. */
export function resizeRect(handle: ResizeHandle, o: Rect, dx: number, dy: number): Rect {
  const { x, y, w, h } = o
  const next = { x, y, w, h }
  if (handle.includes('e')) next.w = Math.max(MIN_W, w + dx)
  if (handle.includes('s')) next.h = Math.max(MIN_H, h + dy)
  if (handle.includes('w')) {
    next.w = Math.max(MIN_W, w - dx)
    next.x = x + w - next.w
  }
  if (handle.includes('n')) {
    next.h = Math.min(Math.max(MIN_H, h - dy), Math.max(MIN_H, y + h))
    next.y = y + h - next.h
  }
  return next
}

/** A window moved by an offset: its title bar stays within reach on the canvas. */
export function moveRect(o: Rect, dx: number, dy: number, canvas?: AreaBounds | null): Rect {
  const moved = { x: o.x + dx, y: Math.max(0, o.y + dy), w: o.w, h: o.h }
  if (!usable(canvas)) return moved
  const grab = Math.min(GRAB_W, o.w)
  return {
    ...moved,
    x: Math.max(grab - o.w, Math.min(moved.x, canvas.width - grab)),
    y: Math.max(0, Math.min(moved.y, canvas.height - GRAB_H)),
  }
}
