import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { readBytes } from './scan.ts'
import type { ReadCursor } from './types.ts'

const HASH_BYTES = 4096

/** The end of a session's file as it is now. */
export async function cursorOf(path: string): Promise<Required<Pick<ReadCursor, 'bytes' | 'mtime' | 'headHash'>>> {
  const { size, mtimeMs } = await stat(path)
  const head = await readBytes(path, 0, HASH_BYTES)
  return { bytes: size, mtime: mtimeMs, headHash: createHash('sha1').update(head).digest('hex') }
}
