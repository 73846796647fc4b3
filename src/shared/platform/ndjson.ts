/** A peer that stops sending line feeds must not fill the memory. */
const MAX_TAIL = 32 * 1024 * 1024

/** One JSON value on one line. */
export const encodeFrame = (message: unknown): string => `${JSON.stringify(message)}\n`

/** Values out of a stream of lines, in whatever pieces it arrives; what is not JSON is skipped. */
export class NdjsonDecoder {
  private readonly utf8 = new TextDecoder()
  /** The unfinished line, joined once when it ends: a long frame in small pieces stays linear in cost. */
  private parts: string[] = []
  private tailLen = 0

  push(chunk: Uint8Array | string): unknown[] {
    const text = typeof chunk === 'string' ? chunk : this.utf8.decode(chunk, { stream: true })
    const values: unknown[] = []
    let start = 0
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      this.parts.push(text.slice(start, end))
      const line = this.parts.join('')
      this.dropTail()
      start = end + 1
      if (!line.trim()) continue
      try {
        values.push(JSON.parse(line))
      } catch {} // a program's own message between the frames
    }
    if (start < text.length) {
      this.parts.push(text.slice(start))
      this.tailLen += text.length - start
      if (this.tailLen > MAX_TAIL) this.dropTail()
    }
    return values
  }

  private dropTail() {
    this.parts = []
    this.tailLen = 0
  }
}
