import { type AreaBounds, moveRect } from '#pages/model/layout'
import type { PaneGeom } from '#shared/window/state'

/** For a pane that came without a window; every pane that was loaded or added here has one. */
export const FALLBACK_GEOM: PaneGeom = { x: 40, y: 40, w: 520, h: 320, z: 1 }

/** The window within the present canvas. What is saved stays, for a larger one. */
export function shownGeom(geom: PaneGeom, canvas: AreaBounds | undefined): PaneGeom {
  if (!canvas) return geom
  const { x, y } = moveRect(geom, 0, 0, canvas)
  return x === geom.x && y === geom.y ? geom : { ...geom, x, y }
}
