import type { SizeMark } from '#daemon/terminals'

/** Output with the terminal size it was written for; none when nobody noted it. */
export interface SizedOutput {
  data: string
  cols?: number
  rows?: number
}

/** Splits a session's buffer where its terminal changed size. */
export function splitBySize(buffer: string, marks: readonly SizeMark[]): SizedOutput[] {
  const valid = marks.filter(({ cols, rows }) => cols >= 2 && rows >= 1)
  if (valid.length === 0) return buffer ? [{ data: buffer }] : []
  const pieces: SizedOutput[] = []
  let start = 0
  for (const [index, { cols, rows }] of valid.entries()) {
    const next = valid[index + 1]
    const end = next ? Math.max(start, Math.min(next.at, buffer.length)) : buffer.length
    const data = buffer.slice(start, end)
    start = end
    // The last size holds even when nothing was printed since.
    if (!data && next) continue
    const previous = pieces.at(-1)
    if (previous?.cols === cols && previous.rows === rows) previous.data += data
    else pieces.push({ data, cols, rows })
  }
  return pieces
}
