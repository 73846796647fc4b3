import type { GridView, RegionRow } from './types.ts'

/**
 * An agent's row with the character that its end stands for: a blank where the program wrapped the text, a line
 * break where the next word would have fitted, none within a long word. Without it every key that crosses the end
 * of a row would be one too few. `margin`: the columns that the program leaves free at the right. `blankNeedsRoom`:
 * it wraps a word also where only the blank behind it doesn't fit.
 */
export function withEnd(
  row: RegionRow,
  next: RegionRow | undefined,
  { cols, line }: GridView,
  margin: number,
  blankNeedsRoom = false,
): RegionRow {
  const below = next && line(next.y)
  if (!below || below.isWrapped) return row
  const text = line(row.y)?.text ?? ''
  const bar = text.slice(row.end).search(/[│┃║]\s*$/)
  const edge = (bar < 0 ? cols : row.end + bar) - margin
  const [nextWord = '', ...others] = below.text.slice(next.start, next.end).split(/\s/)
  const needed = 1 + nextWord.length + Number(blankNeedsRoom && others.length > 0)
  if (!nextWord || row.end + needed <= edge) return { ...row, separator: '\n' }
  const typed = text.slice(row.start, row.end)
  const lastWord = typed.split(/\s/).at(-1) ?? ''
  // Only a word for which a whole row is too short goes on in the next one.
  if (row.end >= edge && lastWord.length + nextWord.length > edge - row.start) return row
  return { ...row, units: [...(row.units ?? typed.split('')), ' '] }
}
