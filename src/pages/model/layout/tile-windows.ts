import { DEFAULT_H, DEFAULT_W, type LayoutNode, type PaneGeom } from '#shared/window/state'
import { type AreaBounds, GRID_GAP, usable } from './metrics.ts'
import { GAP } from './placement.ts'
import { computeRects } from './split-geometry.ts'

const SEED_ORIGIN = 30

/** The canvas window of the i-th pane when nothing tells its place: two columns of default windows. */
export const seedRect = (index: number) => ({
  x: SEED_ORIGIN + (index % 2) * (DEFAULT_W + GAP),
  y: SEED_ORIGIN + Math.floor(index / 2) * (DEFAULT_H + GAP),
  w: DEFAULT_W,
  h: DEFAULT_H,
})

/** Canvas windows that lie on the tiles of a split tree, stacked in reading order. */
export function geomsFromLayout(
  tree: LayoutNode | null | undefined,
  b: AreaBounds | null | undefined,
): Map<string, PaneGeom> | undefined {
  if (!tree || !usable(b)) return undefined
  const { panes } = computeRects(tree, b.width, b.height, GRID_GAP)
  return new Map(panes.map(({ paneId, ...rect }, i) => [paneId, { ...rect, z: i + 1 }]))
}

export function gridGeoms(
  ids: readonly string[],
  tree: LayoutNode | null | undefined,
  b: AreaBounds | null | undefined,
): PaneGeom[] {
  const tiles = geomsFromLayout(tree, b)
  return ids.map((id, i) => tiles?.get(id) ?? { ...seedRect(i), z: i + 1 })
}
