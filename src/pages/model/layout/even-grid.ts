import { type LayoutNode, uid } from '#shared/window/state'
import { type AreaBounds, GRID_GAP, type TermMetrics, termMetrics, usable, WANT_COLS, WANT_ROWS } from './metrics.ts'

/** How many panes each row holds, from top to bottom. */
export type RowsShape = number[]

/** Differences below these are rounding noise, not a better grid. */
const FIT_TIE = 0.000001
const ASPECT_TIE = 0.000000001

export function balancedRows(n: number, r: number): RowsShape {
  const rows: RowsShape = []
  let left = n
  for (let i = r; i >= 1; i--) {
    const count = Math.ceil(left / i)
    rows.push(count)
    left -= count
  }
  return rows
}

/** Terminal cells of a shape's panes: the rows of each pane, and per grid row the columns of its panes. */
function cellsOf(shape: RowsShape, b: AreaBounds, m: TermMetrics, gap: number): { rows: number; cols: number[] } {
  const r = shape.length
  return {
    rows: ((b.height - gap * (r - 1)) / r - m.chromeH) / m.cellH,
    cols: shape.map((k) => ((b.width - gap * (k - 1)) / k - m.chromeW) / m.cellW),
  }
}

/** 1: the tightest pane holds exactly the wanted terminal; above 1 it holds more. */
function shapeFit(shape: RowsShape, b: AreaBounds, m: TermMetrics = termMetrics(), gap = GRID_GAP): number {
  if (shape.length === 0) return 1
  const { rows, cols } = cellsOf(shape, b, m, gap)
  return Math.min(rows / WANT_ROWS, ...cols.map((c) => c / WANT_COLS))
}

function aspectError(shape: RowsShape, b: AreaBounds, m: TermMetrics, gap: number): number {
  const { rows, cols } = cellsOf(shape, b, m, gap)
  const errors = cols.map((c) => Math.abs(Math.log(Math.max(c, 1) / Math.max(rows, 1) / (WANT_COLS / WANT_ROWS))))
  return errors.reduce((sum, e) => sum + e, 0) / errors.length
}

export function chooseShape(n: number, b?: AreaBounds | null, m: TermMetrics = termMetrics()): RowsShape {
  if (n <= 0) return []
  if (n === 1) return [1]
  if (!usable(b)) return balancedRows(n, Math.ceil(n / Math.ceil(Math.sqrt(n))))
  let best: { shape: RowsShape; fit: number; error: number } | undefined
  for (let r = 1; r <= n; r++) {
    const shape = balancedRows(n, r)
    const fit = Math.min(1, shapeFit(shape, b, m, GRID_GAP))
    const error = aspectError(shape, b, m, GRID_GAP)
    const better =
      !best || fit > best.fit + FIT_TIE || (Math.abs(fit - best.fit) <= FIT_TIE && error < best.error - ASPECT_TIE)
    if (better) best = { shape, fit, error }
  }
  return best?.shape ?? []
}

const gridShape = (n: number, b?: AreaBounds | null, m?: TermMetrics): RowsShape => chooseShape(n, b, m)

const leaf = (paneId: string): LayoutNode => ({ type: 'pane', paneId })

export const equalShares = (n: number): number[] => Array.from({ length: n }, () => 1 / n)

const evenSplit = (direction: 'row' | 'column', children: LayoutNode[]): LayoutNode => ({
  type: 'split',
  id: uid(),
  direction,
  sizes: equalShares(children.length),
  children,
})

function rowNode(ids: string[]): LayoutNode {
  const leaves = ids.map(leaf)
  return leaves.length === 1 ? leaves[0]! : evenSplit('row', leaves)
}

function gridFromRows(rows: string[][]): LayoutNode | null {
  const nodes = rows.filter((row) => row.length > 0).map(rowNode)
  if (nodes.length <= 1) return nodes[0] ?? null
  return evenSplit('column', nodes)
}

/** An even grid of the panes, in their order, for the area. */
export function buildGrid(ids: string[], b?: AreaBounds | null, m?: TermMetrics): LayoutNode | null {
  let at = 0
  return gridFromRows(
    gridShape(ids.length, b, m).map((count) => {
      const row = ids.slice(at, at + count)
      at += count
      return row
    }),
  )
}

function rowOf(node: LayoutNode): string[] | null {
  if (node.type === 'pane') return [node.paneId]
  if (node.direction !== 'row') return null
  const ids: string[] = []
  for (const child of node.children) {
    if (child.type !== 'pane') return null
    ids.push(child.paneId)
  }
  return ids
}

/** The rows of a tree that is a grid (rows of panes, no deeper nesting), else null. */
export function gridRows(tree: LayoutNode | null | undefined): string[][] | null {
  if (!tree) return []
  const nodes = tree.type === 'split' && tree.direction === 'column' ? tree.children : [tree]
  const rows: string[][] = []
  for (const node of nodes) {
    const row = rowOf(node)
    if (!row) return null
    rows.push(row)
  }
  return rows
}

export const isGrid = (tree: LayoutNode | null | undefined): boolean => gridRows(tree) !== null

/** All panes side by side, for panes that have no tree. */
export const layoutFromPanes = (ids: string[]): LayoutNode | null => (ids.length === 0 ? null : rowNode(ids))
