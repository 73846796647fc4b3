import type { IncomingMessage } from 'node:http'

const MAX_BYTES = 1_000_000

/** The JSON object of a request; anything else that is JSON counts as an empty one. */
export async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length
    // Leaving the loop destroys the connection.
    if (size > MAX_BYTES) throw new Error('тело запроса слишком большое')
    pieces.push(piece)
  }
  if (size === 0) return {}
  const parsed = parse(Buffer.concat(pieces).toString('utf8'))
  return typeof parsed === 'object' && parsed !== null ? (parsed as Record<string, unknown>) : {}
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new Error('невалидный JSON')
  }
}
