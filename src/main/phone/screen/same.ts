import type { PhoneNode } from '../driver.ts'
import { center } from './nodes.ts'
import { isBeside } from './order.ts'

/** An element that has moved less has stayed in its place. */
const CELL = 24

const identityOf = ({ role, id = '', label }: PhoneNode) => [role, id, label].join('\0')

function repeatedIn(keys: readonly string[]): string[] {
  const seen = new Set<string>()
  return keys.filter((key) => seen.has(key) || !seen.add(key))
}

/** Prices, counts and times tell nothing: what comes into sight next may have the same. */
const isName = ({ label }: PhoneNode) => /^\p{L}|\p{L}{4}/u.test(label)
const isText = ({ role }: PhoneNode) => role === 'text' || role === 'ocr'
const isHeading = (node: PhoneNode) => isText(node) && isName(node)

interface Row {
  nodes: PhoneNode[]
  /** Those with a name that is there only once. */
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
  const rows = rowsOf(nodes, (node) => isName(node) && isSingle(node))
  return rows.flatMap(({ nodes, telling }, at) => {
    const [above, below] = [rows[at - 1]?.telling ?? [], rows[at + 1]?.telling ?? []]
    const places = nodes.map((node) => placeOf(node, above.at(-1)))
    const row = telling.length > 0 ? nodes.map(identityOf) : [above.map(identityOf), places, below.map(identityOf)]
    const rowKey = row.flat().join('\n')
    const isKnown = (node: PhoneNode) => (isText(node) ? isName(node) : node.label || node.id) && isSingle(node)
    return nodes.map((node, index) => (isKnown(node) ? identityOf(node) : `${rowKey}\n${index}`))
  })
}

/** The last text before each element; none for texts, which speak for themselves. */
function headingsOf(nodes: readonly PhoneNode[]): string[] {
  let heading = ''
  return nodes.map((node) => {
    if (!isHeading(node)) return heading
    heading = identityOf(node)
    return ''
  })
}

/**
 * Where each element is, and between which words: a touch changes the numbers beside it, such as how many of something are
 * ordered. Of several that are alike between the same words, nobody knows which is which. What scrolls keeps its place
 * whatever is in it.
 */
function spotsOf(nodes: readonly PhoneNode[], repeated: ReadonlySet<string>): (string | undefined)[] {
  const words = nodes.filter((node) => isHeading(node) && !repeated.has(identityOf(node)))
  let passed = 0
  const spots = nodes.map((node) => {
    if (node === words[passed]) passed += 1
    const around = node.scroll ? ['scroll', placeOf(node)] : [words[passed - 1]?.label, words[passed]?.label]
    return [identityOf(node), ...around].join('\n')
  })
  const unclear = new Set(repeatedIn(spots))
  return spots.map((spot, at) => (unclear.has(spot) ? undefined : `${spot}\n${placeOf(nodes[at]!)}`))
}

/**
 * For each element the same one in the snapshot before, if it is sure to be the same: an agent that knows the button of one
 * row, or of one post, must not touch that of another.
 */
export function findAgain(before: readonly PhoneNode[], now: readonly PhoneNode[]): (PhoneNode | undefined)[] {
  const repeated = new Set([before, now].flatMap((nodes) => repeatedIn(nodes.map(identityOf))))
  const known = new Map(keysOf(before, repeated).map((key, at) => [key, at]))
  const [headingsBefore, headings] = [headingsOf(before), headingsOf(now)]
  const [thereBefore, there] = [new Set(['', ...before.map(identityOf)]), new Set(['', ...now.map(identityOf)])]

  const found = keysOf(now, repeated).map((key, at) => {
    const index = known.get(key)
    if (index === undefined) return undefined
    const [old, heading] = [headingsBefore[index]!, headings[at]!]
    // When a screen scrolls, the text before an element leaves or a new one comes between, but not both.
    const isElsewhere = old !== heading && there.has(old) === thereBefore.has(heading)
    const hasMoved = placeOf(before[index]!) !== placeOf(now[at]!)
    return isElsewhere && hasMoved ? undefined : before[index]
  })
  const left = new Map(spotsOf(before, repeated).map((spot, at) => [spot, before[at]!]))
  const spots = spotsOf(now, repeated)
  return found.map((same, at) => {
    const still = left.get(spots[at] ?? '')
    return same ?? (found.includes(still) ? undefined : still)
  })
}

/** Whether most of what was there before still is: a row may have come or gone, but no other screen has opened. */
export const isSameScreen = (before: readonly PhoneNode[], now: readonly PhoneNode[]): boolean =>
  2 * findAgain(before, now).filter(Boolean).length > before.length
