import type { ReactNode } from 'react'
import { searchable } from '#shared/base'
import type { SessionListRow } from '#shared/programs/conversations'

export const searchWords = (query: string): string[] => searchable(query).split(/\s+/).filter(Boolean)

function sessionMatches({ title, preview, gitBranch, cwd, id }: SessionListRow, words: readonly string[]): boolean {
  if (words.length === 0) return true
  const text = searchable([title, preview, gitBranch, cwd, id].join(' '))
  return words.every((word) => text.includes(word))
}

/** Nearly every number occurs in some id: ids count only when nothing that the user reads of a session is found. */
export function findSessions(rows: readonly SessionListRow[], words: readonly string[]): readonly SessionListRow[] {
  const found = rows.filter((row) => sessionMatches({ ...row, id: '' }, words))
  return found.length > 0 ? found : rows.filter((row) => sessionMatches(row, words))
}

/** The first occurrence of each word; those that touch are one. */
function markedRanges(text: string, words: readonly string[]): [start: number, end: number][] {
  const sought = searchable(text)
  const found = words.map((word) => ({ start: sought.indexOf(word), word })).filter(({ start }) => start >= 0)
  const ranges: [number, number][] = []
  for (const { start, word } of found.sort((a, b) => a.start - b.start)) {
    const last = ranges.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], start + word.length)
    else ranges.push([start, start + word.length])
  }
  return ranges
}

export function Highlight({ text: written, words }: { text: string; words: readonly string[] }) {
  // The places are those of the text that was searched.
  const text = written.normalize('NFC')
  const pieces: ReactNode[] = []
  let at = 0
  for (const [start, end] of markedRanges(text, words)) {
    pieces.push(text.slice(at, start), <mark key={start}>{text.slice(start, end)}</mark>)
    at = end
  }
  return [...pieces, text.slice(at)]
}
