/** What a pane keeps of its output for a page that attaches late. */
export const MAX_BUFFER = 262144

/** Chunks are joined once per this many, not at every chunk. */
const COMPACT_CHUNKS = 1024

/** How far into a cut buffer a line break is sought, so that it starts with a whole line. */
const ALIGN_SCAN = 2048

/** The latest output of a pane, at most `max` characters when read. */
export class ReplayBuffer {
  private chunks: string[] = []
  /** index of the first live chunk; dropped ones before it are emptied, not shifted out */
  private head = 0
  private size = 0

  constructor(private readonly max: number) {}

  push(data: string): void {
    if (!data) return
    this.chunks.push(data)
    this.size += data.length
    while (this.head < this.chunks.length - 1 && this.size - this.chunks[this.head]!.length >= this.max) {
      this.size -= this.chunks[this.head]!.length
      this.chunks[this.head++] = ''
    }
    if (this.chunks.length - this.head > COMPACT_CHUNKS) this.compact()
    else if (this.head > COMPACT_CHUNKS) {
      this.chunks = this.chunks.slice(this.head)
      this.head = 0
    }
  }

  toString(): string {
    if (this.chunks.length - this.head !== 1 || this.size > this.max) this.compact()
    return this.chunks[this.head] ?? ''
  }

  get length(): number {
    if (this.size > this.max) this.compact()
    return this.size
  }

  clear(): void {
    this.hold('')
  }

  private compact(): void {
    const text = this.chunks.slice(this.head).join('')
    this.hold(text.length > this.max ? alignStart(text.slice(-this.max)) : text)
  }

  private hold(text: string): void {
    this.chunks = text ? [text] : []
    this.head = 0
    this.size = text.length
  }
}

function alignStart(text: string): string {
  const lineEnd = text.slice(0, ALIGN_SCAN).indexOf('\n')
  if (lineEnd >= 0) return text.slice(lineEnd + 1)
  const first = text.charCodeAt(0)
  const cutPair = first >= 0xdc00 && first <= 0xdfff
  return cutPair ? text.slice(1) : text
}
