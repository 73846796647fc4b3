import { needsTerminalReply } from './terminal-data.ts'

/** Output batches may cut a terminal query in two; its first part is among the last so many characters. */
const EDGE = 24

/** Output of a pane that nobody sees, kept unparsed up to a size. */
export class HiddenOutput {
  private chunks: string[] = []
  private size = 0
  private edge = ''
  private readonly max: number

  constructor(max: number) {
    this.max = max
  }

  get pending(): boolean {
    return this.size > 0
  }

  /**
   * Adds a chunk. False: everything kept, this chunk included, has to be written now, because the program waits for
   * an answer or the queue is full.
   */
  push(chunk: string): boolean {
    const asks = needsTerminalReply(this.edge + chunk)
    this.edge = (chunk.length < EDGE ? this.edge + chunk : chunk).slice(-EDGE)
    this.chunks.push(chunk)
    this.size += chunk.length
    return !asks && this.size <= this.max
  }

  take(): string {
    const text = this.chunks.join('')
    this.chunks = []
    this.size = 0
    return text
  }
}
