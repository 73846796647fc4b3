import type { Session } from '../protocol/devtools.ts'

const PIECE_BYTES = 256 * 1024

/** Reads one of the engine's streams to its end; nothing when it is longer than `maxBytes`. */
export async function readStream(session: Session, handle: string, maxBytes = Number.POSITIVE_INFINITY) {
  const pieces: Buffer[] = []
  let size = 0
  try {
    for (let eof = false; !eof; ) {
      const read = await session.send('IO.read', { handle, size: PIECE_BYTES })
      const piece = Buffer.from(read.data, read.base64Encoded ? 'base64' : 'utf8')
      pieces.push(piece)
      size += piece.length
      if (size > maxBytes) return undefined
      eof = read.eof
    }
    return Buffer.concat(pieces)
  } finally {
    session.send('IO.close', { handle }).catch(() => {}) // it went with its page
  }
}
