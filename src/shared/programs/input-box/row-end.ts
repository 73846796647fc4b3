import type { GridView, RegionRow } from './types.ts'

const UP_TO_SIGN_RE = /^.*?[-/\\.,:;!?()[\]{}]/
/** The ends of two rows between which most likely no blank was typed: in a path, an address, a file's name or a call. */
const WITHIN_WORD_RE =
  /\S[-/\\]\n|[([{]\n|[\w)\]]\.\n[a-z\d_]|\w:\n(?:\/\/|\d)|\?\n\w+=|[)\]]\n\.|[-/\\.,:;!?()[\]{}]\n[)\]},;]/

/**
 * An agent's row with the character that its end stands for: a blank where the program wrapped the text, a line
 * break where the next word would have fitted, none within a long word. Without it every key that crosses the end
 * of a row would be one too few. `margin`: the columns that the program leaves free at the right. `breaksAtSigns`:
 * it wraps also behind a sign within a word, and where only the blank behind a word doesn't fit.
 */
export function withEnd(
  row: RegionRow,
  next: RegionRow | undefined,
  { cols, line }: GridView,
  margin: number,
  breaksAtSigns = false,
): RegionRow {
  const below = next && line(next.y)
  if (!below || below.isWrapped) return row
  const text = line(row.y)?.text ?? ''
  const bar = text.slice(row.end).search(/[│┃║]\s*$/)
  const edge = (bar < 0 ? cols : row.end + bar) - margin
  const [nextWord = '', ...others] = below.text.slice(next.start, next.end).split(/\s/)
  const typed = text.slice(row.start, row.end)
  const lastWord = typed.split(/\s/).at(-1) ?? ''
  const isWithinWord = breaksAtSigns && WITHIN_WORD_RE.test(`${lastWord}\n${nextWord}`)
  const piece = (breaksAtSigns && UP_TO_SIGN_RE.exec(nextWord)?.[0]) || nextWord
  const blanks = Number(!isWithinWord) + Number(breaksAtSigns && piece === nextWord && others.length > 0)
  if (!nextWord || row.end + piece.length + blanks <= edge) return { ...row, separator: '\n' }
  if (isWithinWord) return row
  // Only a word for which a whole row is too short goes on in the next one.
  if (row.end >= edge && lastWord.length + nextWord.length > edge - row.start) return row
  return { ...row, units: [...(row.units ?? typed.split('')), ' '] }
}
