import type { PhoneNode } from '../driver.ts'
import { center } from './nodes.ts'

/** Elements in one row go from left to right, rows from top to bottom. */
function byReading(a: PhoneNode, b: PhoneNode): number {
  const down = center(a).y - center(b).y
  return Math.abs(down) <= Math.min(a.h, b.h) / 2 ? a.x - b.x : down
}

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
