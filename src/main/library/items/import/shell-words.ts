/** Gets what stands in no single quotes, and whether a word begins with it; there a shell puts in values. */
type Fill = (text: string, beginsWord: boolean) => string

/** In a path of Windows, whose own shells leave it as it is. */
const SEPARATOR = String.raw`(?<=(?:^|[\s=])(?:[A-Za-z]:|~|\$HOME)(?:\\[^\s'"]{0,300})?)(?<separator>\\)(?=[^\s'"])`
const PIECE = new RegExp(
  String.raw`${SEPARATOR}|\\(?<escaped>.)|'(?<literal>[^']*)(?:'|$)|"(?<quoted>(?:\\.|[^"\\])*)(?:"|\\?$)|(?<space>\s+)|(?<plain>(?:\$\([^()]*\)|[^\s\\'"$]+|\$)+|\\$)`,
  'gsu',
)

/** What follows is a comment, or another command. */
const END = /^(?:#|[&|;]+$)/

/** The first command of a line as a shell would cut it into words. A quote left open runs to the end. */
export function shellSplit(line: string, fill: Fill = (text) => text): string[] {
  const words: string[] = []
  let word: string | undefined
  for (const { groups = {} } of line.matchAll(PIECE)) {
    if (groups.space !== undefined) {
      if (word !== undefined) words.push(word)
      word = undefined
      continue
    }
    const { separator, escaped, literal, quoted, plain = '' } = groups
    if (word === undefined && END.test(plain)) break
    const inQuotes = quoted === undefined ? undefined : fill(quoted, false).replace(/\\(["\\$`])/g, '$1')
    word = (word ?? '') + (separator ?? escaped ?? literal ?? inQuotes ?? fill(plain, word === undefined))
  }
  return word === undefined ? words : [...words, word]
}
