import { createHash } from 'node:crypto'
import { closeSync, createReadStream, openSync, readSync } from 'node:fs'
import { lstat, open } from 'node:fs/promises'

export const sha256 = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

/** `sha256` of a file's content, whatever its size. */
export async function fileDigest(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(path)) hash.update(piece)
  return hash.digest('hex')
}

/** For a file that may be large: what it is, its beginning tells. */
export async function firstBytesOf(path: string, length: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

export function firstBytesOfSync(path: string, length: number): Buffer {
  const file = openSync(path, 'r')
  try {
    const bytes = Buffer.alloc(length)
    return bytes.subarray(0, readSync(file, bytes))
  } finally {
    closeSync(file)
  }
}

/** Two files with the same content. A link is none. */
export async function areSameFiles(one: string, other: string): Promise<boolean> {
  const [entry, twin] = await Promise.all([one, other].map((path) => lstat(path).catch(() => undefined)))
  if (!entry?.isFile() || !twin?.isFile() || entry.size !== twin.size) return false
  const [digest, otherDigest] = await Promise.all([fileDigest(one), fileDigest(other)])
  return digest === otherDigest
}

/** A whole body; nothing when it is longer than `most` bytes. Leaving the loop ends the transfer. */
export async function bytesUpTo(
  body: AsyncIterable<Uint8Array> | null,
  most: number,
): Promise<Buffer<ArrayBuffer> | undefined> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of body ?? []) {
    size += piece.length
    if (size > most) return undefined
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}
