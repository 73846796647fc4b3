import type { Readable } from 'node:stream'
import { parseJson } from '#main/base/timing'
import { isRecord, serialQueue } from '#shared/base'

const LF = 0x0a
/** A program that stops sending line feeds must not fill the memory. */
const LONGEST_LINE = 64 * 1024 * 1024

/**
 * Hands over, in order, each JSON record that stands on a line behind `prefix`; other lines are skipped. A line of many
 * megabytes is parsed in slices. Answers a function that waits until all that has come so far is handed over.
 */
export function readMessages(
  stream: Readable,
  take: (message: Record<string, unknown>) => void,
  prefix = '',
): () => Promise<void> {
  const queue = serialQueue()
  let parts: Buffer[] = []
  let length = 0

  async function handOver(line: Buffer) {
    if (line.toString('latin1', 0, prefix.length) !== prefix) return
    const message = await parseJson(line.subarray(prefix.length)).catch(() => undefined)
    try {
      if (isRecord(message)) take(message)
    } catch (error) {
      console.error('[programs] сообщение программы не разобрано:', error)
    }
  }

  function gather(part: Buffer) {
    length += part.length
    if (length > LONGEST_LINE) parts = []
    else parts.push(part)
  }

  stream.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(LF); end >= 0; end = chunk.indexOf(LF, start)) {
      gather(chunk.subarray(start, end))
      const line = Buffer.concat(parts)
      void queue.run(() => handOver(line))
      parts = []
      length = 0
      start = end + 1
    }
    gather(chunk.subarray(start))
  })
  return queue.settled
}
