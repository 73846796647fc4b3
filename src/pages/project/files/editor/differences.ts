import { Change, type DiffConfig, diff } from '@codemirror/merge'

/** Letters are compared within the lines that differ. */
const WITHIN_LINES: DiffConfig = { scanLimit: 500, timeout: 50 }
/** While agents build, the page may stand still for a moment: that must not make the answer a rough one. */
const BETWEEN_LINES: DiffConfig = { scanLimit: 5000, timeout: 300 }

const SURROGATES = { from: 0xd800, count: 0x800 }
const MOST_LETTERS = 0x10000 - SURROGATES.count

const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

function startsOf(lines: readonly string[]): number[] {
  let at = 0
  return [0, ...lines.map((line) => (at += line.length))]
}

/** Texts with one letter for each line, and the same one for the same line. */
function asLetters(...texts: readonly string[][]): string[] | undefined {
  const letters = new Map<string, string>()
  for (const line of texts.flat()) {
    const code = letters.size
    if (!letters.has(line)) {
      letters.set(line, String.fromCharCode(code < SURROGATES.from ? code : code + SURROGATES.count))
    }
  }
  if (letters.size > MOST_LETTERS) return undefined
  return texts.map((lines) => lines.map((line) => letters.get(line)).join(''))
}

/**
 * What differs between two texts. Letter by letter alone, a few changes far apart would count as one that takes in all that
 * lies between them, as soon as the text has some hundred lines.
 */
export function differences(a: string, b: string): readonly Change[] {
  const [linesA, linesB] = [linesOf(a), linesOf(b)]
  const [lettersA, lettersB] = asLetters(linesA, linesB) ?? []
  if (lettersA === undefined || lettersB === undefined) return diff(a, b, WITHIN_LINES)
  const [startsA, startsB] = [startsOf(linesA), startsOf(linesB)]
  return diff(lettersA, lettersB, BETWEEN_LINES).flatMap(({ fromA, toA, fromB, toB }) => {
    const [atA, atB] = [startsA[fromA]!, startsB[fromB]!]
    const within = diff(a.slice(atA, startsA[toA]), b.slice(atB, startsB[toB]), WITHIN_LINES)
    return within.map((each) => new Change(atA + each.fromA, atA + each.toA, atB + each.fromB, atB + each.toB))
  })
}
