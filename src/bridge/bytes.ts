/** String.fromCharCode takes its characters as arguments; engines bound their number. */
const CHARACTERS_A_CALL = 0x8000

// The main process has the fast conversion, pages have only the one for texts of single-byte characters.
const nodeBuffer = typeof Buffer === 'undefined' ? undefined : Buffer

export function toBase64(bytes: Uint8Array): string {
  if (nodeBuffer) return nodeBuffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  let characters = ''
  for (let from = 0; from < bytes.length; from += CHARACTERS_A_CALL)
    characters += String.fromCharCode(...bytes.subarray(from, from + CHARACTERS_A_CALL))
  return btoa(characters)
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  if (nodeBuffer) return new Uint8Array(nodeBuffer.from(text, 'base64'))
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let i = 0; i < characters.length; i++) bytes[i] = characters.charCodeAt(i)
  return bytes
}
