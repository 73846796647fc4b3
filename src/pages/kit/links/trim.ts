/** Ends a sentence rather than an address. */
const SENT_PUNCT = '.,:;!?«»"\'…'
const OPENERS: Partial<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }
/** Deeper nests of brackets are no prose. */
const MAX_CLOSERS = 8

function withoutPunctuation(text: string): string {
  let end = text.length
  while (end > 0 && SENT_PUNCT.includes(text[end - 1]!)) end--
  return text.slice(0, end)
}

const count = (text: string, char: string): number => text.split(char).length - 1

/** Takes off what the sentence around a link put at its end: punctuation and brackets that open outside. */
export function trimTrailing(text: string): string {
  let rest = withoutPunctuation(text)
  for (let step = 0; step < MAX_CLOSERS; step++) {
    const closer = rest.at(-1) ?? ''
    const opener = OPENERS[closer]
    if (!opener || count(rest, closer) <= count(rest, opener)) break
    rest = withoutPunctuation(rest.slice(0, -1))
  }
  return rest
}

const LINE_SUFFIX = /:(\d{1,7})(?::\d{1,7})?$/

export interface PlaceInFile {
  text: string
  line?: number
}

/** Parts "a.ts:5:9" into the path and its line. */
export function splitLineSuffix(text: string): PlaceInFile {
  const suffix = LINE_SUFFIX.exec(text)
  const path = suffix && text.slice(0, suffix.index)
  // "C:12" is a drive, not line 12 of a file.
  if (!path || /^[a-z]:?$/i.test(path)) return { text }
  return { text: path, line: Number(suffix[1]) }
}

/** The ways to read a path, the likeliest first: one that is written like an address has its blanks escaped. */
export function withDecoded(text: string): string[] {
  if (!/%[\da-f]{2}/i.test(text)) return [text]
  try {
    return [decodeURIComponent(text), text]
  } catch {
    return [text]
  }
}
