import type { PhoneNode } from '../driver.ts'
import { center } from './nodes.ts'
import { isBeside } from './order.ts'

/** An element that has moved less has stayed in its place. */
const CELL = 24

const identityOf = ({ role, id = '', label }: PhoneNode) => [role, id, label].join('\0')

function repeatedIn(nodes: readonly PhoneNode[]): string[] {
  const seen = new Set<string>()
  return nodes.map(identityOf).filter((identity) => seen.has(identity) || !seen.add(identity))
}

interface Row {
  nodes: PhoneNode[]
  /** Those with a label that is there only once. */
  telling: PhoneNode[]
}

/** Neighbouring rows in which nothing tells them from others are taken as one. */
function rowsOf(nodes: readonly PhoneNode[], isTelling: (node: PhoneNode) => boolean): Row[] {
  const lines: PhoneNode[][] = []
  for (const node of nodes) {
    const line = lines.at(-1)
    if (line && isBeside(line.at(-1)!, node)) line.push(node)
    else lines.push([node])
  }
  const rows: Row[] = []
  for (const line of lines) {
    const telling = line.filter(isTelling)
    const above = rows.at(-1)
    if (above && above.telling.length + telling.length === 0) above.nodes.push(...line)
    else rows.push({ nodes: line, telling })
  }
  return rows
}

function placeOf(node: PhoneNode, from?: PhoneNode): string {
  const [at, start] = [center(node), from ? center(from) : { x: 0, y: 0 }]
  return [identityOf(node), Math.round((at.x - start.x) / CELL), Math.round((at.y - start.y) / CELL)].join('\0')
}

/** What tells each element from all others: itself or, when there are others like it, its row. */
function keysOf(nodes: readonly PhoneNode[], repeated: ReadonlySet<string>): string[] {
  const isSingle = (node: PhoneNode) => !repeated.has(identityOf(node))
  const rows = rowsOf(nodes, (node) => node.label !== '' && isSingle(node))
  return rows.flatMap(({ nodes, telling }, at) => {
    const [above, below] = [rows[at - 1]?.telling ?? [], rows[at + 1]?.telling ?? []]
    const places = nodes.map((node) => placeOf(node, above.at(-1)))
    const row = telling.length > 0 ? nodes.map(identityOf) : [above.map(identityOf), places, below.map(identityOf)]
    const rowKey = row.flat().join('\n')
    const isKnown = (node: PhoneNode) => (node.label || node.id) && isSingle(node)
    return nodes.map((node, index) => (isKnown(node) ? identityOf(node) : `${rowKey}\n${index}`))
  })
}

const isText = ({ role, label }: PhoneNode) => label !== '' && (role === 'text' || role === 'ocr')

/** The last text before each element; none for texts, which speak for themselves. */
function headingsOf(nodes: readonly PhoneNode[]): string[] {
  let heading = ''
  return nodes.map((node) => {
    if (!isText(node)) return heading
    heading = identityOf(node)
    return ''
  })
}

/**
 * For each element the same one in the snapshot before, if it is sure to be the same: an agent that knows the button of one
 * row, or of one post, must not touch that of another.
 */
export function findAgain(before: readonly PhoneNode[], now: readonly PhoneNode[]): (PhoneNode | undefined)[] {
  const repeated = new Set([...repeatedIn(before), ...repeatedIn(now)])
  const known = new Map(keysOf(before, repeated).map((key, at) => [key, at]))
  const [headingsBefore, headings] = [headingsOf(before), headingsOf(now)]
  const [thereBefore, there] = [new Set(['', ...before.map(identityOf)]), new Set(['', ...now.map(identityOf)])]

  return keysOf(now, repeated).map((key, at) => {
    const index = known.get(key)
    if (index === undefined) return undefined
    const [old, heading] = [headingsBefore[index]!, headings[at]!]
    // When a screen scrolls, the text before an element leaves or a new one comes between, but not both.
    const isElsewhere = old !== heading && there.has(old) === thereBefore.has(heading)
    const hasMoved = placeOf(before[index]!) !== placeOf(now[at]!)
    return isElsewhere && hasMoved ? undefined : before[index]
  })
}
