/** A line as a shell would cut it into words. A quote left open runs to the end. */
export function shellSplit(line: string): string[] {
  const piece =
    /\\(?<escaped>.)|'(?<literal>[^']*)(?:'|$)|"(?<quoted>(?:\\.|[^"\\])*)(?:"|\\?$)|(?<space>\s+)|(?<plain>[^\s\\'"]+|\\$)/gsu
  const words: string[] = []
  let word: string | undefined
  for (const { groups = {} } of line.matchAll(piece)) {
    if (groups.space !== undefined) {
      if (word !== undefined) words.push(word)
      word = undefined
      continue
    }
    const quoted = groups.quoted?.replace(/\\(["\\$`])/g, '$1')
    word = (word ?? '') + (groups.escaped ?? groups.literal ?? quoted ?? groups.plain ?? '')
  }
  return word === undefined ? words : [...words, word]
}
