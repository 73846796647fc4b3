import type { LayoutNode, MainCanvasItem, Pane, PaneGeom, Workspace } from '#shared/window/state'
import { MIN_H, MIN_W } from './canvas-window.ts'
import { layoutFromPanes } from './even-grid.ts'
import { type AreaBounds, GRID_GAP, type Rect, usable } from './metrics.ts'
import { computeRects } from './split-geometry.ts'
import { collectPaneIds } from './split-tree.ts'

/** The block of panes that a workspace forms on the main canvas. */
const FIRST_MARGIN = 8
const MIN_BLOCK_W = 520
const MIN_BLOCK_H = 360
const FALLBACK_BLOCK: Rect = { x: 40, y: 40, w: 1168, h: 768 }
const CASCADE_START = 40
const CASCADE_STEP = 34
const CASCADE_SLOTS = 8
const CASCADE_SHARE = 0.7

/** The first workspace fills the canvas, further ones cascade; `existing` are the items of other workspaces. */
export function workspaceBlockRect(existing: readonly MainCanvasItem[], b?: AreaBounds | null): Rect {
  if (!usable(b)) return FALLBACK_BLOCK
  if (existing.length === 0) {
    return {
      x: FIRST_MARGIN,
      y: FIRST_MARGIN,
      w: Math.max(MIN_BLOCK_W, b.width - 2 * FIRST_MARGIN),
      h: Math.max(MIN_BLOCK_H, b.height - 2 * FIRST_MARGIN),
    }
  }
  const corner = (slot: number): number => CASCADE_START + CASCADE_STEP * slot
  let slot = 0
  while (slot < CASCADE_SLOTS && existing.some(({ geom }) => geom.x === corner(slot) && geom.y === corner(slot))) slot++
  const p = corner(slot < CASCADE_SLOTS ? slot : existing.length % CASCADE_SLOTS)
  const length = (whole: number, least: number): number =>
    Math.max(least, Math.min(Math.round(CASCADE_SHARE * whole), whole - p - FIRST_MARGIN))
  return { x: p, y: p, w: length(b.width, MIN_BLOCK_W), h: length(b.height, MIN_BLOCK_H) }
}

function coversExactly(tree: LayoutNode | null | undefined, ids: readonly string[]): tree is LayoutNode {
  const held = collectPaneIds(tree)
  return (
    !!tree && held.length === ids.length && new Set(held).size === held.length && held.every((id) => ids.includes(id))
  )
}

type PlacedPane = Pane & { geom: PaneGeom }
const isPlaced = (pane: Pane): pane is PlacedPane => !!pane.geom

/** A workspace's panes fitted into its block, stacked above `zStart`. */
export function workspaceBlockGeoms(
  workspace: Pick<Workspace, 'panes' | 'layout' | 'layoutMode'>,
  block: Rect,
  zStart: number,
): Map<string, PaneGeom> {
  const { panes } = workspace
  if (panes.length === 0) return new Map()
  const rects =
    workspace.layoutMode === 'canvas' && panes.every(isPlaced)
      ? scaledWindows(panes, block)
      : tiles(workspace.layout, panes, block)
  return new Map(
    rects.map(({ id, x, y, w, h }, i) => [
      id,
      { x, y, w: Math.max(MIN_W, w), h: Math.max(MIN_H, h), z: zStart + i + 1 },
    ]),
  )
}

type IdRect = Rect & { id: string }

function tiles(layout: LayoutNode | null, panes: readonly Pane[], block: Rect): IdRect[] {
  const ids = panes.map((pane) => pane.id)
  const tree = coversExactly(layout, ids) ? layout : layoutFromPanes(ids)
  const { panes: rects } = computeRects(tree, block.w, block.h, GRID_GAP)
  return rects.map(({ paneId, x, y, w, h }) => ({ id: paneId, x: block.x + x, y: block.y + y, w, h }))
}

/** The free windows scaled as one group and centred in the block, the rearmost first. */
function scaledWindows(panes: readonly PlacedPane[], block: Rect): IdRect[] {
  const geoms = panes.map((pane) => pane.geom)
  const left = Math.min(...geoms.map((g) => g.x))
  const top = Math.min(...geoms.map((g) => g.y))
  const w = Math.max(1, Math.max(...geoms.map((g) => g.x + g.w)) - left)
  const h = Math.max(1, Math.max(...geoms.map((g) => g.y + g.h)) - top)
  const k = Math.min(block.w / w, block.h / h)
  const x = Math.round(block.x + (block.w - w * k) / 2)
  const y = Math.round(block.y + (block.h - h * k) / 2)
  return panes
    .toSorted((a, b) => a.geom.z - b.geom.z)
    .map(({ id, geom }) => ({
      id,
      x: Math.round(x + (geom.x - left) * k),
      y: Math.round(y + (geom.y - top) * k),
      w: Math.round(geom.w * k),
      h: Math.round(geom.h * k),
    }))
}
