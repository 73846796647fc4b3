import { isRecord } from '#shared/base'

/** `JSON.stringify` takes about a millisecond for this many characters. */
const PIECE_CHARS = 262_144
/** What a number, a name or a bracket counts for. */
const VALUE_CHARS = 16

/** What is left of `room` after the value; stops counting once nothing is. */
function roomAfter(value: unknown, room: number): number {
  let left = room - VALUE_CHARS
  if (typeof value === 'string') return left - value.length
  if (typeof value !== 'object' || value === null) return left
  for (const member of Array.isArray(value) ? value : Object.values(value)) {
    if (left < 0) break
    left = roomAfter(member, left)
  }
  return left
}

function* textPieces(text: string): Generator<string> {
  yield '"'
  for (let from = 0; from < text.length; ) {
    const splitsPair = (text.codePointAt(from + PIECE_CHARS - 1) ?? 0) > 0xffff
    const to = from + PIECE_CHARS + (splitsPair ? 1 : 0)
    yield JSON.stringify(text.slice(from, to)).slice(1, -1)
    from = to
  }
  yield '"'
}

/** The text of `JSON.stringify` for plain data, in pieces between which the caller can let other work in. */
export function* jsonPieces(value: unknown): Generator<string> {
  if (roomAfter(value, PIECE_CHARS) >= 0) {
    yield JSON.stringify(value) ?? 'null'
  } else if (isRecord(value)) {
    const fields = Object.entries(value).filter(([, member]) => member !== undefined)
    yield '{'
    for (const [at, [name, member]] of fields.entries()) {
      yield `${at ? ',' : ''}${JSON.stringify(name)}:`
      yield* jsonPieces(member)
    }
    yield '}'
  } else if (Array.isArray(value)) {
    yield '['
    for (const [at, member] of value.entries()) {
      if (at) yield ','
      yield* jsonPieces(member)
    }
    yield ']'
  } else {
    yield* textPieces(String(value))
  }
}
