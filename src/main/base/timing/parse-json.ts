import { createPacer } from './pacer.ts'

/** Decoding and parsing this much takes a few milliseconds. */
export const AT_ONCE_BYTES = 524_288

const QUOTE = 0x22
const BACKSLASH = 0x5c
const bytesOf = (characters: string) => new Set(Buffer.from(characters))
const BLANKS = bytesOf(' \t\r\n')
const WORD_ENDS = bytesOf(' \t\r\n,]}')
const LONGEST_ESCAPE = '\\u0000'.length

/** Whether an odd number of backslashes stands before the byte. */
function isEscaped(bytes: Buffer, at: number): boolean {
  let first = at
  while (bytes[first - 1] === BACKSLASH) first--
  return (at - first) % 2 === 1
}

/** The last place up to `at` where a text can be cut: not inside a character or an escape. */
function cutBefore(bytes: Buffer, at: number): number {
  for (let back = at; back > at - LONGEST_ESCAPE; back--) {
    if (bytes[back] === BACKSLASH) return isEscaped(bytes, back) ? back - 1 : back
  }
  let cut = at
  while (cut > at - 3 && ((bytes[cut] ?? 0) & 0xc0) === 0x80) cut--
  return cut
}

/** Walks through the lists and records itself, and leaves texts, in slices, and numbers to `JSON.parse`. */
async function parseInSlices(bytes: Buffer): Promise<unknown> {
  const pacer = createPacer()
  let at = 0

  const fail = (): never => {
    throw new SyntaxError(`Unexpected ${at < bytes.length ? 'token' : 'end'} in JSON at position ${at}`)
  }
  function take(character: string): boolean {
    while (BLANKS.has(bytes[at] ?? 0)) at++
    if (bytes[at] !== character.charCodeAt(0)) return false
    at++
    return true
  }

  async function text(): Promise<string> {
    let whole = ''
    let from = at
    while (true) {
      const quote = bytes.indexOf(QUOTE, at)
      if (quote < 0) fail()
      while (quote - from > AT_ONCE_BYTES) {
        const cut = cutBefore(bytes, from + AT_ONCE_BYTES)
        whole += JSON.parse(`"${bytes.toString('utf8', from, cut)}"`)
        from = cut
        if (pacer.due()) await pacer.rest()
      }
      at = quote + 1
      if (!isEscaped(bytes, quote)) return whole + JSON.parse(`"${bytes.toString('utf8', from, at)}`)
    }
  }

  async function members<T>(closing: string, member: () => Promise<T>): Promise<T[]> {
    const found: T[] = []
    if (take(closing)) return found
    do found.push(await member())
    while (take(','))
    return take(closing) ? found : fail()
  }

  async function field(): Promise<[string, unknown]> {
    const name = take('"') ? await text() : fail()
    return take(':') ? [name, await value()] : fail()
  }

  async function value(): Promise<unknown> {
    if (pacer.due()) await pacer.rest()
    if (take('"')) return text()
    if (take('[')) return members(']', value)
    if (take('{')) return Object.fromEntries(await members('}', field))
    const from = at
    while (at < bytes.length && !WORD_ENDS.has(bytes[at] ?? 0)) at++
    return JSON.parse(bytes.toString('utf8', from, at))
  }

  const parsed = await value()
  while (BLANKS.has(bytes[at] ?? 0)) at++
  return at === bytes.length ? parsed : fail()
}

/** `JSON.parse` for documents of many megabytes, which does not hold up the process. */
export const parseJson = async (bytes: Buffer): Promise<unknown> =>
  bytes.length > AT_ONCE_BYTES ? parseInSlices(bytes) : JSON.parse(bytes.toString())
