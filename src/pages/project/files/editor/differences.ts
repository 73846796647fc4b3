import { Change, type DiffConfig, diff } from '@codemirror/merge'

/** While agents build, the page may stand still for a moment: that must not make the answer a rough one. */
const BETWEEN_LINES: DiffConfig = { scanLimit: 5000, timeout: 300 }
/** Letters are compared within the lines that differ. */
const WITHIN_LINES: DiffConfig = { scanLimit: 500, timeout: 50 }
/** So long in all, in milliseconds, since it happens at each key. Then several lines in a row differ from end to end. */
const ALL_WITHIN_LINES = 100

const SURROGATES = { from: 0xd800, count: 0x800 }
const MOST_LETTERS = 0x10000 - SURROGATES.count

const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
/** What a formatter leaves of a line, mostly. */
const bare = (line: string): string => line.replace(/[\s;,'"`]+/g, '')

function startsOf(lines: readonly string[]): number[] {
  let at = 0
  return [0, ...lines.map((line) => (at += line.length))]
}

/**
 * What differs, in numbers of lines. Each line that both have becomes one letter. The others are left out: they would make the
 * search slow, and they differ anyway.
 */
function differingLines(a: readonly string[], b: readonly string[]): Change[] {
  const inB = new Set(b)
  const shared = [...new Set(a)].filter((line) => inB.has(line)).slice(0, MOST_LETTERS)
  const letters = new Map(
    shared.map((line, at) => [line, String.fromCharCode(at < SURROGATES.from ? at : at + SURROGATES.count)]),
  )
  const [keptA, keptB] = [a, b].map((lines) => [...lines.keys()].filter((at) => letters.has(lines[at]!))) as [
    number[],
    number[],
  ]
  const [textA, textB] = [a, b].map((lines) => lines.map((line) => letters.get(line) ?? '').join('')) as [
    string,
    string,
  ]

  const found: Change[] = []
  let [endA, endB] = [0, 0]
  function same(atA: number, atB: number): void {
    if (atA > endA || atB > endB) found.push(new Change(endA, atA, endB, atB))
    endA = atA + 1
    endB = atB + 1
  }
  let [nextA, nextB] = [0, 0]
  for (const { fromA, toA, toB } of [...diff(textA, textB, BETWEEN_LINES), { fromA: keptA.length, toA: 0, toB: 0 }]) {
    while (nextA < fromA) same(keptA[nextA++]!, keptB[nextB++]!)
    nextA = toA
    nextB = toB
  }
  same(a.length, b.length)
  return found
}

/** Differing lines in smaller parts: each line that was only formatted, and what lies between those. */
function partsOf(a: readonly string[], b: readonly string[]): Change[] {
  const end = new Change(a.length, a.length, b.length, b.length)
  let [nextA, nextB] = [0, 0]
  return [...differingLines(a.map(bare), b.map(bare)), end].flatMap((part) => {
    const formatted: Change[] = []
    while (nextA < part.fromA) formatted.push(new Change(nextA, ++nextA, nextB, ++nextB))
    nextA = part.toA
    nextB = part.toB
    return [...formatted, part]
  })
}

/**
 * An empty line more or less among others counts as the last of them. Of any other the view of differences shows nothing, and
 * from there on it takes the texts for shifted against each other.
 */
function behindEmptyLines(changes: readonly Change[], a: string, b: string): Change[] {
  return changes.map(({ fromA, toA, fromB, toB }, at) => {
    const next = changes[at + 1]?.fromA ?? a.length + 1
    let by = 0
    if (fromA === toA || fromB === toB) {
      const text = a.slice(fromA, toA) + b.slice(fromB, toB)
      while (toA + by < next - 1 && a[toA + by] === '\n' && (text[by] ?? '\n') === '\n') by++
    }
    return new Change(fromA + by, toA + by, fromB + by, toB + by)
  })
}

/**
 * What differs between two texts. Letter by letter alone, a few changes far apart would count as one that takes in all that
 * lies between them, as soon as the text has some hundred lines.
 */
export function differences(a: string, b: string): readonly Change[] {
  const [linesA, linesB] = [linesOf(a), linesOf(b)]
  const [startsA, startsB] = [startsOf(linesA), startsOf(linesB)]
  const differing = differingLines(linesA, linesB)
  const until = Date.now() + ALL_WITHIN_LINES
  const changes = differing.flatMap((lines) =>
    partsOf(linesA.slice(lines.fromA, lines.toA), linesB.slice(lines.fromB, lines.toB)).flatMap((part) => {
      const [fromA, toA] = [startsA[lines.fromA + part.fromA]!, startsA[lines.fromA + part.toA]!]
      const [fromB, toB] = [startsB[lines.fromB + part.fromB]!, startsB[lines.fromB + part.toB]!]
      const [textA, textB] = [a.slice(fromA, toA), b.slice(fromB, toB)]
      if (textA === textB) return []
      if (part.toA - part.fromA > 1 && Date.now() > until) return new Change(fromA, toA, fromB, toB)
      return diff(textA, textB, WITHIN_LINES).map(
        (each) => new Change(fromA + each.fromA, fromA + each.toA, fromB + each.fromB, fromB + each.toB),
      )
    }),
  )
  return behindEmptyLines(changes, a, b)
}
