import { findAllSecrets, matchesOf, mergeMatches, type SecretMatch } from '#shared/secrets'
import { isKeyLike, keyParts } from './key-parts.ts'

/** The recogniser takes letters of one alphabet for those of the other, and straight quotes for printed ones. */
const READ_AS = 'АВЕКМНОРСТУХаеорсух“”„‘’—'
const MEANT = `ABEKMHOPCTYXaeopcyx"""''-`

/** As long as the text. */
const asMeant = (text: string): string =>
  [...text]
    .map((letter) => MEANT[READ_AS.indexOf(letter)] ?? letter)
    .join('')
    .replaceAll('PA$$', 'PASS')

/** Some kinds again, with the blanks that the recogniser sees beside their signs, or cut off by the edge of a pane. */
const TORN = [
  { id: 'aws-akid', title: 'AWS access key id', re: /\bA[KR][Il1|]A[A-Z\d]{8,}/g },
  {
    id: 'url-cred',
    title: 'URL с паролем',
    re: /:\s?\/\/\s?[^\s:@/"']+\s?:\s?(?:(?!\d+\s)[^\s@/"']+\s)?[^\s@/"']+\s?@\s?\S+/g,
  },
  { id: 'telegram', title: 'токен Telegram-бота', re: /\b\d{8,10}\s?:\s?AA\s?[\w-]{20,}/g },
]

const torn = (text: string): SecretMatch[] => TORN.flatMap((pattern) => matchesOf(pattern, text))

const KEY_MARKER = /PRIVATE KEY/

/** The dashes around the markers of a private key are read as anything: what counts is the key between the two. */
function privateKeys(lines: readonly string[]): [first: number, last: number][] {
  const found: [number, number][] = []
  let first: number | undefined
  for (const [index, line] of lines.entries()) {
    if (!KEY_MARKER.test(line)) continue
    if (first !== undefined && lines.slice(first + 1, index).some((body) => body.split(' ').some(isKeyLike))) {
      found.push([first, index])
      first = undefined
    } else first = index
  }
  return found
}

/** A key that was broken into lines goes on in the next one; the recogniser may tell other columns in between. */
const REST_WITHIN_LINES = 3

/**
 * What is to be hidden in each of the lines that were read from a picture. A secret may run over several lines, and one
 * that was read with a mistake is still one.
 */
export function secretsInLines(lines: readonly string[]): SecretMatch[][] {
  const starts: number[] = []
  let length = 0
  for (const line of lines) {
    starts.push(length)
    length += line.length + 1
  }
  const joined = lines.join('\n')
  const meant = lines.map(asMeant)
  const inLine = (index: number, text: string) =>
    [...findAllSecrets(text), ...torn(text)].map((match) => ({
      ...match,
      start: match.start + starts[index]!,
      end: match.end + starts[index]!,
    }))
  const found = mergeMatches([
    ...lines.flatMap((line, index) => inLine(index, line)),
    ...meant.flatMap((line, index) => inLine(index, line)),
    ...findAllSecrets(joined),
    ...findAllSecrets(meant.join('\n')),
    ...privateKeys(meant).map(([first, last]) => {
      const [start, end] = [starts[first]!, starts[last]! + lines[last]!.length]
      return { id: 'pk-block', title: 'приватный ключ', start, end, value: joined.slice(start, end) }
    }),
  ])
  let linesAfterKey = Number.POSITIVE_INFINITY
  return lines.map((line, index) => {
    const known = found.flatMap((match) => {
      const start = Math.max(0, match.start - starts[index]!)
      const end = Math.min(line.length, match.end - starts[index]!)
      const value = line.slice(start, Math.max(start, end))
      return value.trim() ? [{ ...match, start, end, value }] : []
    })
    const all = mergeMatches([...known, ...keyParts(line, known, linesAfterKey < REST_WITHIN_LINES)])
    linesAfterKey = all.at(-1)?.end === line.length ? 0 : linesAfterKey + 1
    return all
  })
}
