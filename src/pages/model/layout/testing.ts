import type { LayoutNode } from '#shared/window/state'

export const leaf = (paneId: string): LayoutNode => ({ type: 'pane', paneId })

const split = (direction: 'row' | 'column', id: string, children: LayoutNode[], sizes?: number[]): LayoutNode => ({
  type: 'split',
  id,
  direction,
  sizes: sizes ?? children.map(() => 1 / children.length),
  children,
})

export const row = (id: string, children: LayoutNode[], sizes?: number[]) => split('row', id, children, sizes)
export const column = (id: string, children: LayoutNode[], sizes?: number[]) => split('column', id, children, sizes)

/** A grid from its text form: "ab/cd" is two rows of two panes. */
export function grid(picture: string): LayoutNode {
  const rows = picture.split('/').map((ids, i) => {
    const leaves = [...ids].map(leaf)
    return leaves.length === 1 ? leaves[0]! : row(`r${i}`, leaves)
  })
  return rows.length === 1 ? rows[0]! : column('c', rows)
}

/** The text form of a tree: rows of a column parted by "/", a deeper split in brackets. */
export function picture(tree: LayoutNode | null, inner = false): string {
  if (!tree) return ''
  if (tree.type === 'pane') return tree.paneId
  const nested = tree.direction === 'row' || inner
  const parts = tree.children.map((child) => picture(child, nested))
  if (tree.direction === 'column') return inner ? `(${parts.join('/')})` : parts.join('/')
  return parts.join('')
}
