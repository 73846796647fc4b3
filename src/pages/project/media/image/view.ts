import { clamp } from '#shared/base'

const MIN_SCALE = 0.02
const MAX_SCALE = 40
/** Air around a fitted image, both sides together. */
const MARGIN = 16
/** A flick of a free-spinning wheel counts as no more than this. */
const WHEEL_MOST = 240
const WHEEL_RATE = 0.0018

export interface Size {
  width: number
  height: number
}

export interface Point {
  x: number
  y: number
}

/** `x` and `y`: from the centre of the box to that of the image, in page pixels. */
export interface View extends Point {
  scale: number
  /** Degrees clockwise, in quarter turns. */
  rot: number
  /** Follows the box, whatever scale and offset say. */
  fitted: boolean
}

export const FIRST_VIEW: View = { scale: 1, x: 0, y: 0, rot: 0, fitted: true }

export const turned = ({ width, height }: Size, rot: number): Size =>
  rot % 180 === 0 ? { width, height } : { width: height, height: width }

/** Only ever shrinks. */
function fitScale(natural: Size | undefined, box: Size, rot: number): number {
  if (!natural || !box.width || !box.height) return 1
  const { width, height } = turned(natural, rot)
  return clamp(Math.min((box.width - MARGIN) / width, (box.height - MARGIN) / height), MIN_SCALE, 1)
}

/** The view as it is drawn; the changes below start from it. */
export const shownView = (view: View, natural: Size | undefined, box: Size): View =>
  view.fitted ? { ...view, x: 0, y: 0, scale: fitScale(natural, box, view.rot) } : view

/** What lies under `point`, counted from the centre of the box, stays there. */
export function zoomed(view: View, factor: number, point: Point = { x: 0, y: 0 }): View {
  const scale = clamp(view.scale * factor, MIN_SCALE, MAX_SCALE)
  const k = scale / view.scale
  return { ...view, scale, x: point.x - (point.x - view.x) * k, y: point.y - (point.y - view.y) * k, fitted: false }
}

export const panned = (view: View, by: Point): View => ({ ...view, x: view.x + by.x, y: view.y + by.y, fitted: false })

export const wheelFactor = (deltaY: number): number => Math.exp(clamp(-deltaY, -WHEEL_MOST, WHEEL_MOST) * WHEEL_RATE)
