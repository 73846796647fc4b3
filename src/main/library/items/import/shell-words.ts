/** Gets what stands in no single quotes, and whether a word begins with it; there a shell puts in values. */
type Fill = (text: string, beginsWord: boolean) => string

/** A line as a shell would cut it into words. A quote left open runs to the end. */
export function shellSplit(line: string, fill: Fill = (text) => text): string[] {
  const piece =
    /\\(?<escaped>.)|'(?<literal>[^']*)(?:'|$)|"(?<quoted>(?:\\.|[^"\\])*)(?:"|\\?$)|(?<space>\s+)|(?<plain>(?:\$\([^()]*\)|[^\s\\'"$]+|\$)+|\\$)/gsu
  const words: string[] = []
  let word: string | undefined
  for (const { groups = {} } of line.matchAll(piece)) {
    if (groups.space !== undefined) {
      if (word !== undefined) words.push(word)
      word = undefined
      continue
    }
    const { escaped, literal, quoted, plain = '' } = groups
    const inQuotes = quoted === undefined ? undefined : fill(quoted, false).replace(/\\(["\\$`])/g, '$1')
    word = (word ?? '') + (escaped ?? literal ?? inQuotes ?? fill(plain, word === undefined))
  }
  return word === undefined ? words : [...words, word]
}
