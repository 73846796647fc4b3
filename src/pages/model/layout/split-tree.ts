import { type LayoutNode, type LayoutSplit, uid } from '#shared/window/state'
import { equalShares } from './even-grid.ts'

export type Direction = LayoutSplit['direction']

const positive = (size: number | undefined): number => (size !== undefined && size > 0 ? size : 0)

/** The sizes of a split as its children share them: bad entries count as 0, and a sum of 0 as 1. */
export function fractions(node: LayoutSplit): number[] {
  const sizes = node.children.map((_, i) => positive(node.sizes[i]))
  const sum = sizes.reduce((a, b) => a + b, 0) || 1
  return sizes.map((size) => size / sum)
}

const halves = (direction: Direction, first: LayoutNode, second: LayoutNode): LayoutSplit => ({
  type: 'split',
  id: uid(),
  direction,
  sizes: [0.5, 0.5],
  children: [first, second],
})

/** Puts a new pane beside another: into a split of that direction as an equal, else into half of the pane's place. */
export function splitPaneEven(
  node: LayoutNode,
  target: string,
  fresh: string,
  direction: Direction,
  before = false,
): LayoutNode {
  const leaf: LayoutNode = { type: 'pane', paneId: fresh }
  if (node.type === 'pane') {
    if (node.paneId !== target) return node
    return before ? halves(direction, leaf, node) : halves(direction, node, leaf)
  }
  const at = node.children.findIndex((child) => child.type === 'pane' && child.paneId === target)
  if (node.direction === direction && at >= 0) {
    const share = 1 / (node.children.length + 1)
    const place = before ? at : at + 1
    return {
      ...node,
      sizes: fractions(node)
        .map((size) => size * (1 - share))
        .toSpliced(place, 0, share),
      children: node.children.toSpliced(place, 0, leaf),
    }
  }
  return mapChildren(node, (child) => splitPaneEven(child, target, fresh, direction, before))
}

/** Keeps the split itself when no child changed, so that untouched subtrees stay the same objects. */
export function mapChildren(node: LayoutSplit, change: (child: LayoutNode) => LayoutNode): LayoutSplit {
  const children = node.children.map(change)
  return children.every((child, i) => child === node.children[i]) ? node : { ...node, children }
}

export function appendPane(node: LayoutNode | null | undefined, fresh: string, direction: Direction): LayoutNode {
  const leaf: LayoutNode = { type: 'pane', paneId: fresh }
  if (!node) return leaf
  if (node.type === 'pane' || node.direction !== direction) return halves(direction, node, leaf)
  const share = 1 / (node.children.length + 1)
  return {
    ...node,
    sizes: [...node.sizes.map((size) => size * (1 - share)), share],
    children: [...node.children, leaf],
  }
}

/** Removes every leaf of the pane; a split left with one child becomes that child. */
export function removePaneFromLayout(node: LayoutNode, id: string): LayoutNode | null {
  if (node.type === 'pane') return node.paneId === id ? null : node
  const kept: LayoutNode[] = []
  const sizes: number[] = []
  let changed = false
  node.children.forEach((child, i) => {
    const rest = removePaneFromLayout(child, id)
    if (rest !== child) changed = true
    if (!rest) return
    kept.push(rest)
    sizes.push(positive(node.sizes[i]))
  })
  if (!changed && kept.length > 1) return node
  if (kept.length <= 1) return kept[0] ?? null
  const sum = sizes.reduce((a, b) => a + b, 0)
  return { ...node, children: kept, sizes: sum > 0 ? sizes.map((size) => size / sum) : equalShares(kept.length) }
}

export function equalizeSizes(node: LayoutNode): LayoutNode {
  if (node.type === 'pane') return node
  return { ...node, sizes: equalShares(node.children.length), children: node.children.map(equalizeSizes) }
}

export function updateSplitSizes(node: LayoutNode, splitId: string, sizes: number[]): LayoutNode {
  if (node.type === 'pane') return node
  if (node.id === splitId) return { ...node, sizes }
  return mapChildren(node, (child) => updateSplitSizes(child, splitId, sizes))
}

/** Pane ids in reading order. */
export function collectPaneIds(node: LayoutNode | null | undefined): string[] {
  if (!node) return []
  return node.type === 'pane' ? [node.paneId] : node.children.flatMap(collectPaneIds)
}

export const firstPaneId = (node: LayoutNode | null | undefined): string | undefined => collectPaneIds(node)[0]

export type Side = 'left' | 'right' | 'top' | 'bottom'

/** Beside a pane, or in its middle: the two then change places. */
export type DropPlace = Side | 'middle'

/** The tree with a pane at another place, where nothing else moves without need. The same tree, when it lacks one of them. */
export function movePane(tree: LayoutNode, paneId: string, target: string, place: DropPlace): LayoutNode {
  const ids = collectPaneIds(tree)
  if (paneId === target || !ids.includes(paneId) || !ids.includes(target)) return tree
  if (place === 'middle') return exchanged(tree, paneId, target)
  const direction = place === 'left' || place === 'right' ? 'row' : 'column'
  const rest = removePaneFromLayout(tree, paneId)
  return rest ? splitPaneEven(rest, target, paneId, direction, place === 'left' || place === 'top') : tree
}

function exchanged(node: LayoutNode, a: string, b: string): LayoutNode {
  if (node.type === 'split') return mapChildren(node, (child) => exchanged(child, a, b))
  if (node.paneId !== a && node.paneId !== b) return node
  return { type: 'pane', paneId: node.paneId === a ? b : a }
}
