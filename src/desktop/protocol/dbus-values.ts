/**
 * The D-Bus wire format, for the types that desktop services use. A signature is read from left to right:
 * "s" text, "o" path, "ay" bytes, "a{sv}" a list of pairs, "v" a value that brings its own signature.
 */

/** A value with its signature, where the receiver knows none. */
export type Variant = [signature: string, value: unknown]

const ALIGNMENT: Record<string, number> = {
  y: 1,
  g: 1,
  v: 1,
  n: 2,
  q: 2,
  b: 4,
  i: 4,
  u: 4,
  s: 4,
  o: 4,
  a: 4,
  x: 8,
  t: 8,
  d: 8,
  '(': 8,
  '{': 8,
}
const CLOSING: Record<string, string> = { '(': ')', '{': '}' }

/** Splits "sa{sv}u" into "s", "a{sv}" and "u". */
export function splitSignature(signature: string): string[] {
  const types: string[] = []
  for (let at = 0; at < signature.length; ) {
    let end = at
    while (signature[end] === 'a') end++
    const closing = CLOSING[signature[end] ?? '']
    if (closing) {
      const opening = signature[end]
      for (let depth = 0; end < signature.length; end++) {
        if (signature[end] === opening) depth++
        if (signature[end] === closing && --depth === 0) break
      }
    }
    types.push(signature.slice(at, end + 1))
    at = end + 1
  }
  return types
}

export function encode(signature: string, values: readonly unknown[]): Buffer {
  const bytes: number[] = []
  const align = (to: number) => {
    while (bytes.length % to !== 0) bytes.push(0)
  }
  const number = (size: number, write: (buffer: Buffer) => void) => {
    align(size)
    const buffer = Buffer.alloc(size)
    write(buffer)
    bytes.push(...buffer)
  }
  const uint = (value: number) => number(4, (buffer) => buffer.writeUInt32LE(value))
  const text = (value: string) => bytes.push(...Buffer.from(value), 0)

  const write = (type: string, value: unknown): void => {
    switch (type[0]) {
      case 'y':
        bytes.push(Number(value))
        return
      case 'b':
        uint(value ? 1 : 0)
        return
      case 'u':
        uint(Number(value))
        return
      case 'i':
        number(4, (buffer) => buffer.writeInt32LE(Number(value)))
        return
      case 't':
        number(8, (buffer) => buffer.writeBigUInt64LE(BigInt(value as number)))
        return
      case 's':
      case 'o': {
        // The bus hangs up on a text with a NUL in it.
        const plain = String(value).replaceAll('\0', '')
        uint(Buffer.byteLength(plain))
        text(plain)
        return
      }
      case 'g':
        bytes.push(String(value).length)
        text(String(value))
        return
      case 'v': {
        const [inner, content] = value as Variant
        write('g', inner)
        write(inner, content)
        return
      }
      case 'a': {
        const item = type.slice(1)
        uint(0)
        const lengthAt = bytes.length - 4
        align(ALIGNMENT[item[0]!]!)
        const start = bytes.length
        for (const one of value as Iterable<unknown>) write(item, one)
        const length = Buffer.alloc(4)
        length.writeUInt32LE(bytes.length - start)
        bytes.splice(lengthAt, 4, ...length)
        return
      }
      case '(':
      case '{':
        align(8)
        splitSignature(type.slice(1, -1)).forEach((field, index) => {
          write(field, (value as unknown[])[index])
        })
        return
      default:
        throw new Error(`no such type: ${type}`)
    }
  }
  splitSignature(signature).forEach((type, index) => {
    write(type, values[index])
  })
  return Buffer.from(bytes)
}

/** `from` is an offset in the whole message: alignment counts from its start. */
export function decode(signature: string, message: Buffer, from = 0): unknown[] {
  let at = from
  const align = (to: number) => {
    at = Math.ceil(at / to) * to
  }
  const take = (size: number) => {
    align(size)
    at += size
    return at - size
  }
  const text = (length: number) => {
    at += length + 1
    return message.toString('utf8', at - length - 1, at - 1)
  }

  const read = (type: string): unknown => {
    switch (type[0]) {
      case 'y':
        return message[at++]
      case 'b':
        return message.readUInt32LE(take(4)) === 1
      case 'n':
        return message.readInt16LE(take(2))
      case 'q':
        return message.readUInt16LE(take(2))
      case 'u':
      case 'h':
        return message.readUInt32LE(take(4))
      case 'i':
        return message.readInt32LE(take(4))
      case 'x':
        return Number(message.readBigInt64LE(take(8)))
      case 't':
        return Number(message.readBigUInt64LE(take(8)))
      case 'd':
        return message.readDoubleLE(take(8))
      case 's':
      case 'o':
        return text(message.readUInt32LE(take(4)))
      case 'g':
        return text(message[at++]!)
      case 'v':
        return read(read('g') as string)
      case 'a': {
        const item = type.slice(1)
        const length = message.readUInt32LE(take(4))
        align(ALIGNMENT[item[0]!]!)
        const end = at + length
        if (item === 'y') {
          at = end
          return message.subarray(end - length, end)
        }
        const items: unknown[] = []
        while (at < end) items.push(read(item))
        return items
      }
      case '(':
      case '{':
        align(8)
        return splitSignature(type.slice(1, -1)).map(read)
      default:
        throw new Error(`no such type: ${type}`)
    }
  }
  return splitSignature(signature).map(read)
}
