import type { PhoneNode } from '../driver.ts'
import { center } from './nodes.ts'

/** In one row. */
export const isBeside = (a: PhoneNode, b: PhoneNode): boolean =>
  Math.abs(center(a).y - center(b).y) <= Math.min(a.h, b.h) / 2

/** Elements in one row go from left to right, rows from top to bottom. */
const byReading = (a: PhoneNode, b: PhoneNode): number => (isBeside(a, b) ? a.x - b.x : center(a).y - center(b).y)

/**
 * Without repeats, in reading order. Three elements of different heights may each come before the next in a circle; the
 * built-in sort merges, so it ends all the same, and neighbours are in order.
 */
export function dedupe(nodes: readonly PhoneNode[]): PhoneNode[] {
  const first = new Map<string, PhoneNode>()
  for (const node of nodes) {
    const { x, y } = center(node)
    const key = [node.role, node.label, node.value ?? '', Math.round(x), Math.round(y)].join('\0')
    if (!first.has(key)) first.set(key, node)
  }
  return [...first.values()].sort(byReading)
}
