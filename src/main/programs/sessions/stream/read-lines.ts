import { open } from 'node:fs/promises'
import { AT_ONCE_BYTES, createPacer, parseJson } from '#main/base/timing'
import { parsedOrNothing } from '#shared/base'
import { readOpenFile } from '../scan.ts'

const CHUNK_BYTES = 1_048_576
const LF = 0x0a

export interface LinesRead {
  bytes: number
  /** blank ones too */
  lines: number
  /** of a last line that has no line feed and is no JSON: it is being written, or its writer died */
  cutBytes: number
}

/**
 * Hands on the value of every line that is not blank, and `undefined` for one that is no JSON. Gives way to other work
 * every few milliseconds, also inside one long line.
 */
export async function readJsonLines(
  path: string,
  onLine: (value: unknown) => void,
  onProgress?: (bytes: number) => void,
): Promise<LinesRead> {
  const read: LinesRead = { bytes: 0, lines: 0, cutBytes: 0 }
  const pacer = createPacer()

  /** Takes a line; answers, as `take` does, whether it was sound. */
  function takeShort(line: Buffer): boolean {
    const text = line.toString().trim()
    const value = text && parsedOrNothing(text)
    if (text) onLine(value)
    return value !== undefined
  }
  async function take(line: Buffer): Promise<boolean> {
    if (line.length <= AT_ONCE_BYTES) return takeShort(line)
    const value = await parseJson(line).catch(() => undefined)
    onLine(value)
    return value !== undefined
  }

  const file = await open(path, 'r')
  try {
    // One buffer for all chunks: a new one for each makes the garbage collector go through all that was read so far.
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES)
    let lineStart = 0
    while (true) {
      const chunk = buffer.subarray(0, (await file.read(buffer, 0, CHUNK_BYTES, read.bytes)).bytesRead)
      if (chunk.length === 0) break
      for (let end = chunk.indexOf(LF); end >= 0; end = chunk.indexOf(LF, end + 1)) {
        const from = lineStart - read.bytes
        // A line that began in an earlier chunk is read again as a whole.
        const line = from < 0 ? await readOpenFile(file, lineStart, end - from) : chunk.subarray(from, end)
        if (line.length > AT_ONCE_BYTES) await take(line)
        else takeShort(line)
        lineStart = read.bytes + end + 1
        read.lines++
        if (pacer.due()) await pacer.rest()
      }
      read.bytes += chunk.length
      onProgress?.(read.bytes)
    }
    if (lineStart < read.bytes) {
      read.lines++
      if (!(await take(await readOpenFile(file, lineStart, read.bytes - lineStart))))
        read.cutBytes = read.bytes - lineStart
    }
    return read
  } finally {
    await file.close()
  }
}
