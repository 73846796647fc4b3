import type { SizeMark } from './protocol.ts'

/** Remembers for which terminal size each stretch of a session's replay buffer was written. */
export class SizeMarks {
  /** offsets count all output since the start of the session */
  private marks: SizeMark[]
  total = 0

  constructor(cols: number, rows: number) {
    this.marks = [{ at: 0, cols, rows }]
  }

  advance(length: number): void {
    this.total += length
  }

  /** The terminal has a new size; `buffered` is the length of the replay buffer. */
  note(cols: number, rows: number, buffered: number): void {
    const last = this.marks.at(-1)!
    if (last.cols === cols && last.rows === rows) return
    if (last.at === this.total) this.marks.pop()
    this.marks.push({ at: this.total, cols, rows })
    const start = this.total - buffered
    while (this.marks.length > 1 && this.marks[1]!.at <= start) this.marks.shift()
  }

  /** The marks with offsets into the replay buffer. */
  inBuffer(buffered: number): SizeMark[] {
    const start = this.total - buffered
    return this.marks.map((mark) => ({ ...mark, at: Math.max(0, mark.at - start) }))
  }
}
