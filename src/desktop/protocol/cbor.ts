/**
 * The part of CBOR that the browser speaks on its pipe. Against JSON it spares both sides the escaping of every
 * control character, and terminal output is full of them. Objects and arrays stand in an envelope that tells their
 * length; whole numbers have 32 bits at most.
 */
const ENVELOPE = [0xd8, 0x18, 0x5a] as const
/** An envelope's mark and length: so much must be there to know how long a message is. */
export const HEAD_BYTES = 7
const RECORD = 0xbf
const LIST = 0x9f
const END = 0xff
const FALSE = 0xf4
const TRUE = 0xf5
const NULL = 0xf6
const DOUBLE = 0xfb
/** Stands before bytes, which are no text. */
const BINARY = 0xd6

const UNSIGNED = 0
const NEGATIVE = 1
const BYTES = 2
const TEXT = 3
/** Head of a value whose length or number follows in four bytes. */
const wide = (major: number) => (major << 5) | 26

/**
 * A script travels in UTF-16, V8's own form: the page's thread only copies it, where decoding UTF-8 would take as long
 * as all else that it does with a message.
 */
const SCRIPT = 'expression'
const isScript = (key: string, field: unknown): field is string => key === SCRIPT && typeof field === 'string'

const isWhole = (value: number) => Number.isInteger(value) && Math.abs(value) < 2 ** 31 && !Object.is(value, -0)

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return 5 + Buffer.byteLength(value)
  if (typeof value === 'number') return isWhole(value) ? 5 : 9
  if (typeof value !== 'object' || value === null) return 1
  if (value instanceof Uint8Array) return 6 + value.length
  let size = HEAD_BYTES + 2
  if (Array.isArray(value)) for (const item of value) size += sizeOf(item)
  else {
    for (const [key, field] of Object.entries(value))
      if (field !== undefined) size += sizeOf(key) + (isScript(key, field) ? 5 + 2 * field.length : sizeOf(field))
  }
  return size
}

export function encodeMessage(message: object): Buffer {
  const bytes = Buffer.allocUnsafe(sizeOf(message))
  let at = 0
  const head = (first: number, number: number) => {
    bytes[at] = first
    at = bytes.writeUInt32BE(number, at + 1)
  }
  const putText = (text: string, major: number, encoding: BufferEncoding) => {
    const length = bytes.write(text, at + 5, encoding)
    head(wide(major), length)
    at += length
  }
  const put = (value: unknown) => {
    if (typeof value === 'string') putText(value, TEXT, 'utf8')
    else if (typeof value === 'number') {
      if (!isWhole(value)) {
        bytes[at] = DOUBLE
        at = bytes.writeDoubleBE(value, at + 1)
      } else if (value < 0) head(wide(NEGATIVE), -1 - value)
      else head(wide(UNSIGNED), value)
    } else if (typeof value === 'boolean') bytes[at++] = value ? TRUE : FALSE
    else if (value instanceof Uint8Array) {
      bytes[at++] = BINARY
      head(wide(BYTES), value.length)
      bytes.set(value, at)
      at += value.length
    } else if (typeof value === 'object' && value !== null) putAll(value)
    else bytes[at++] = NULL
  }
  const putAll = (value: object) => {
    const start = at
    bytes.set(ENVELOPE, at)
    at += HEAD_BYTES
    bytes[at++] = Array.isArray(value) ? LIST : RECORD
    if (Array.isArray(value)) value.forEach(put)
    else {
      for (const [key, field] of Object.entries(value)) {
        if (field === undefined) continue
        put(key)
        if (isScript(key, field)) putText(field, BYTES, 'utf16le')
        else put(field)
      }
    }
    bytes[at++] = END
    bytes.writeUInt32BE(at - start - HEAD_BYTES, start + ENVELOPE.length)
  }
  put(message)
  return bytes
}

/** How long the message is that begins here. */
export function lengthOfMessage(bytes: Buffer): number {
  if (ENVELOPE.some((byte, at) => bytes[at] !== byte)) throw new Error('the browser sent no message')
  return HEAD_BYTES + bytes.readUInt32BE(ENVELOPE.length)
}

/** Bytes become Base64 texts, as the protocol has them in JSON. */
export function decodeMessage(bytes: Buffer): unknown {
  let at = 0
  const number = (first: number): number => {
    const kind = first & 31
    if (kind < 24) return kind
    const size = 1 << (kind - 24)
    at += size
    return size === 8 ? Number(bytes.readBigUInt64BE(at - 8)) : bytes.readUIntBE(at - size, size)
  }
  const take = (length: number) => {
    at += length
    return at - length
  }
  const read = (): unknown => {
    const first = bytes[at++]!
    switch (first) {
      case ENVELOPE[0]:
        at += HEAD_BYTES - 1
        return read()
      case RECORD: {
        const record: Record<string, unknown> = {}
        while (bytes[at] !== END) record[read() as string] = read()
        at++
        return record
      }
      case LIST: {
        const list: unknown[] = []
        while (bytes[at] !== END) list.push(read())
        at++
        return list
      }
      case TRUE:
        return true
      case FALSE:
        return false
      case NULL:
        return null
      case DOUBLE:
        return bytes.readDoubleBE(take(8))
      case BINARY: {
        const length = number(bytes[at++]!)
        return bytes.toString('base64', take(length), at)
      }
    }
    const length = number(first)
    switch (first >> 5) {
      case UNSIGNED:
        return length
      case NEGATIVE:
        return -1 - length
      case TEXT:
        return bytes.toString('utf8', take(length), at)
      // Texts beyond ASCII come in UTF-16.
      case BYTES:
        return bytes.toString('utf16le', take(length), at)
    }
    throw new Error(`the browser sent an unknown value (${first})`)
  }
  return read()
}
