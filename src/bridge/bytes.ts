/** String.fromCharCode takes its characters as arguments; V8 bounds their number. */
const CHARACTERS_A_CALL = 0x8000

/** The fast conversions: Node has `Buffer`, newer browsers have methods of `Uint8Array`. Older ones have neither. */
interface Conversions {
  Buffer?: {
    from(buffer: ArrayBufferLike, offset: number, length: number): { toString(encoding: 'base64'): string }
    from(text: string, encoding: 'base64'): Uint8Array
  }
  Uint8Array: { fromBase64?(text: string): Uint8Array<ArrayBuffer>; prototype: { toBase64?(): string } }
}
const { Buffer: nodeBuffer, Uint8Array: pageBytes } = globalThis as Conversions

export function toBase64(bytes: Uint8Array): string {
  if (nodeBuffer) return nodeBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  if (pageBytes.prototype.toBase64) return pageBytes.prototype.toBase64.call(bytes)
  let characters = ''
  for (let from = 0; from < bytes.length; from += CHARACTERS_A_CALL)
    characters += String.fromCharCode(...bytes.subarray(from, from + CHARACTERS_A_CALL))
  return btoa(characters)
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  if (nodeBuffer) return new Uint8Array(nodeBuffer.from(text, 'base64'))
  if (pageBytes.fromBase64) return pageBytes.fromBase64(text)
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let i = 0; i < characters.length; i++) bytes[i] = characters.charCodeAt(i)
  return bytes
}
