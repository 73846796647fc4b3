import { type LayoutNode, uid } from '#shared/window/state'
import { equalShares, isGrid } from './even-grid.ts'

export interface GridRow {
  ids: string[]
  /** One fraction per pane. */
  sizes: number[]
  /** Id of the row split that the row was read from. */
  id?: string
}

/** A grid of panes as rows. The functions here change it in place, so it never outlives one operation. */
export interface GridModel {
  rows: GridRow[]
  heights: number[]
  /** Id of the column split that the model was read from. */
  id?: string
}

/** `n` fractions that add up to 1: the given ones, or equal shares when any of them is missing or bad. */
function norm(sizes: readonly number[] | null | undefined, n: number): number[] {
  if (n <= 0) return []
  const first = Array.from({ length: n }, (_, i) => sizes?.[i] ?? 0)
  if (first.some((size) => !Number.isFinite(size) || size <= 0)) return equalShares(n)
  const sum = first.reduce((a, b) => a + b, 0)
  return first.map((size) => size / sum)
}

function rowOf(node: LayoutNode): GridRow {
  const ids = (node.type === 'pane' ? [node] : node.children).flatMap((leaf) =>
    leaf.type === 'pane' ? leaf.paneId : [],
  )
  return node.type === 'pane' ? { ids, sizes: [1] } : { ids, sizes: norm(node.sizes, ids.length), id: node.id }
}

/** Null for a tree that is no grid. */
export function toModel(tree: LayoutNode | null | undefined): GridModel | null {
  if (!isGrid(tree)) return null
  if (!tree) return { rows: [], heights: [] }
  if (tree.type === 'pane' || tree.direction === 'row') return { rows: [rowOf(tree)], heights: [1] }
  return { rows: tree.children.map(rowOf), heights: norm(tree.sizes, tree.children.length), id: tree.id }
}

function rowTree(row: GridRow): LayoutNode {
  const children = row.ids.map((paneId): LayoutNode => ({ type: 'pane', paneId }))
  if (children.length === 1) return children[0]!
  return { type: 'split', id: row.id ?? uid(), direction: 'row', sizes: norm(row.sizes, children.length), children }
}

export function toTree(model: GridModel): LayoutNode | null {
  const heights = model.heights.filter((_, i) => model.rows[i]?.ids.length)
  const children = model.rows.filter((row) => row.ids.length > 0).map(rowTree)
  if (children.length <= 1) return children[0] ?? null
  return { type: 'split', id: model.id ?? uid(), direction: 'column', sizes: norm(heights, children.length), children }
}

/** A new entry takes an equal share; the others keep their proportions. */
function insertShare(sizes: readonly number[], at: number): number[] {
  const share = 1 / (sizes.length + 1)
  return sizes.map((size) => size * (1 - share)).toSpliced(at, 0, share)
}

function removeShare(sizes: readonly number[], at: number): number[] {
  const rest = sizes.toSpliced(at, 1)
  const sum = rest.reduce((a, b) => a + b, 0)
  return sum > 0 ? rest.map((size) => size / sum) : equalShares(rest.length)
}

export function insertInRow(row: GridRow, at: number, id: string): void {
  const place = Math.max(0, Math.min(at, row.ids.length))
  row.ids.splice(place, 0, id)
  row.sizes = insertShare(row.sizes, place)
}

export function removeFromRow(row: GridRow, at: number): string | undefined {
  row.sizes = removeShare(row.sizes, at)
  return row.ids.splice(at, 1)[0]
}

export function insertRow(model: GridModel, at: number, row: GridRow): void {
  model.rows.splice(at, 0, row)
  model.heights = insertShare(model.heights, at)
}

export function removeRow(model: GridModel, at: number): GridRow | undefined {
  model.heights = removeShare(model.heights, at)
  return model.rows.splice(at, 1)[0]
}

export const rowIndex = (model: GridModel, id: string | null | undefined): number =>
  id ? model.rows.findIndex((row) => row.ids.includes(id)) : -1

export const total = (model: GridModel): number => model.rows.reduce((sum, row) => sum + row.ids.length, 0)

/** Of the rows with so many panes, the one nearest to a row index; the upper one on a tie. */
export function nearestRow(model: GridModel, length: number, pivot: number): number {
  let best = -1
  model.rows.forEach((row, i) => {
    if (row.ids.length === length && (best < 0 || Math.abs(i - pivot) < Math.abs(best - pivot))) best = i
  })
  return best
}

export const shortest = (model: GridModel): number => Math.min(...model.rows.map((row) => row.ids.length))

/** Hands one pane to another row over their facing ends, so that the reading order stays. */
function moveOne(model: GridModel, from: number, to: number): void {
  const source = model.rows[from]
  const target = model.rows[to]
  if (!source || !target || source.ids.length === 0) return
  const down = from < to
  const id = removeFromRow(source, down ? source.ids.length - 1 : 0)!
  insertInRow(target, down ? 0 : target.ids.length, id)
}

/** No grid needs more moves; the bound only guards against an endless exchange. */
const MAX_MOVES = 64

/** Evens out the rows until no two differ by more than one pane, starting near the pivot row. */
export function balance(model: GridModel, pivot: number): void {
  for (let moves = 0; moves < MAX_MOVES && model.rows.length > 1; moves++) {
    const longest = Math.max(...model.rows.map((row) => row.ids.length))
    const least = shortest(model)
    if (longest - least <= 1) return
    moveOne(model, nearestRow(model, longest, pivot), nearestRow(model, least, pivot))
  }
}
