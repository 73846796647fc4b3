/** A snapshot of some hundred tasks comes to two million. */
export const MAX_FRAME = 4_000_000
/** The client never has more than a few requests under way, so more in one piece is no client of ours. */
const MOST_IN_CHUNK = 32

const refuse = (reason: 'frame_limit' | 'response_limit') => new Error(reason)
const bytesOf = (text: string) => new TextEncoder().encode(text).length

/** One value as a line. */
export function frameOf(value: unknown): string {
  const line = `${JSON.stringify(value)}\n`
  // A character takes one to three bytes of UTF-8, so most lines need not be measured.
  if (line.length * 3 > MAX_FRAME && bytesOf(line) > MAX_FRAME) throw refuse('response_limit')
  return line
}

/** Takes a connection's stream apart. Whatever is wrong in it throws, and ends the connection. */
export class Frames {
  private readonly utf8 = new TextDecoder()
  /** The unfinished line in the pieces in which it came, joined once when it ends. */
  private parts: string[] = []
  private length = 0

  push(chunk: Uint8Array): unknown[] {
    const text = this.utf8.decode(chunk, { stream: true })
    const frames: unknown[] = []
    let start = 0
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      this.hold(text.slice(start, end))
      const line = this.parts.join('')
      this.parts = []
      this.length = 0
      if (!line.trim() || frames.length === MOST_IN_CHUNK) throw refuse('frame_limit')
      frames.push(JSON.parse(line))
      start = end + 1
    }
    this.hold(text.slice(start))
    return frames
  }

  private hold(piece: string) {
    this.parts.push(piece)
    this.length += piece.length
    if (this.length > MAX_FRAME) throw refuse('frame_limit')
  }
}
