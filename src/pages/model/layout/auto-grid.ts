import type { LayoutNode } from '#shared/window/state'
import { chooseShape } from './even-grid.ts'
import {
  balance,
  type GridModel,
  insertInRow,
  insertRow,
  nearestRow,
  removeFromRow,
  removeRow,
  rowIndex,
  shortest,
  toModel,
  toTree,
  total,
} from './grid-model.ts'
import { type AreaBounds, GRID_GAP, type TermMetrics, termMetrics, usable, WANT_COLS, WANT_ROWS } from './metrics.ts'
import { computeRects } from './split-geometry.ts'
import { appendPane, collectPaneIds, type Direction, removePaneFromLayout, splitPaneEven } from './split-tree.ts'

type Tree = LayoutNode | null | undefined
type Bounds = AreaBounds | null | undefined

const targetRows = (n: number, b: Bounds, m?: TermMetrics): number => chooseShape(n, b, m).length

/** Adds a pane to a grid and keeps the rows balanced; a tree that is no grid gets it where it fits best. */
export function addToAutoGrid(
  tree: Tree,
  fresh: string,
  active: string | null | undefined,
  b: Bounds,
  m: TermMetrics = termMetrics(),
): LayoutNode {
  const leaf: LayoutNode = { type: 'pane', paneId: fresh }
  if (!tree) return leaf
  const model = toModel(tree)
  if (!model) return smartSplit(tree, fresh, b, m)
  const activeRow = rowIndex(model, active)
  const anchor = activeRow < 0 ? model.rows.length - 1 : activeRow
  if (targetRows(total(model) + 1, b, m) > model.rows.length) {
    insertRow(model, anchor + 1, { ids: [fresh], sizes: [1] })
    balance(model, anchor + 1)
  } else {
    const row = model.rows[nearestRow(model, shortest(model), anchor)]!
    insertInRow(row, row.ids.length, fresh)
  }
  return toTree(model) ?? leaf
}

/** The share of the wanted terminal that a pane of this size holds. */
const rectFit = (w: number, h: number, m: TermMetrics): number =>
  Math.min((w - m.chromeW) / m.cellW / WANT_COLS, (h - m.chromeH) / m.cellH / WANT_ROWS)

/** The cut that leaves the two halves of a pane the better terminals. */
function bestCut(w: number, h: number, m: TermMetrics, gap: number): { direction: Direction; fit: number } {
  const beside = rectFit((w - gap) / 2, h, m)
  const stacked = rectFit(w, (h - gap) / 2, m)
  return beside >= stacked ? { direction: 'row', fit: beside } : { direction: 'column', fit: stacked }
}

/** The last pane is cut unless another one gives clearly better halves: new panes should appear at the end. */
const BETTER_CUT = 0.25

export function smartSplit(tree: Tree, fresh: string, b: Bounds, m: TermMetrics = termMetrics()): LayoutNode {
  const last = collectPaneIds(tree).at(-1)
  if (!tree || !last) return appendPane(tree, fresh, 'row')
  const rects = usable(b) ? computeRects(tree, b.width, b.height, GRID_GAP).panes : []
  const reference = rects.find((rect) => rect.paneId === last)
  if (!reference) return splitPaneEven(tree, last, fresh, 'row')
  let pick = { paneId: last, ...bestCut(reference.w, reference.h, m, GRID_GAP) }
  if (pick.fit < 1) {
    for (const { paneId, w, h } of rects) {
      const cut = bestCut(w, h, m, GRID_GAP)
      if (cut.fit > pick.fit + BETTER_CUT) pick = { paneId, ...cut }
    }
  }
  return splitPaneEven(tree, pick.paneId, fresh, pick.direction)
}

/** Takes a row out and hands its panes to the shortest rows near it, in reading order. */
function dissolveRow(model: GridModel, at: number): void {
  const row = removeRow(model, at)
  const inFront = new Map<number, number>()
  for (const id of row?.ids ?? []) {
    const to = nearestRow(model, shortest(model), at)
    const target = model.rows[to]!
    if (to < at) {
      insertInRow(target, target.ids.length, id)
    } else {
      const place = inFront.get(to) ?? 0
      insertInRow(target, place, id)
      inFront.set(to, place + 1)
    }
  }
}

export function removeFromAutoGrid(
  tree: Tree,
  id: string,
  b: Bounds,
  m: TermMetrics = termMetrics(),
): LayoutNode | null {
  if (!tree) return null
  const model = toModel(tree)
  if (!model) return removePaneFromLayout(tree, id)
  const at = rowIndex(model, id)
  const row = model.rows[at]
  if (!row) return tree
  removeFromRow(row, row.ids.indexOf(id))
  const left = total(model)
  if (left === 0) return null
  if (row.ids.length === 0) removeRow(model, at)
  else if (model.rows.length > targetRows(left, b, m)) dissolveRow(model, at)
  balance(model, Math.min(at, model.rows.length - 1))
  return toTree(model)
}
