import type { ReactNode } from 'react'
import type { SessionListRow } from '#shared/programs/conversations'

export const searchWords = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean)

export function sessionMatches(
  { title, preview, gitBranch, cwd, id }: SessionListRow,
  words: readonly string[],
): boolean {
  if (words.length === 0) return true
  const text = [title, preview, gitBranch, cwd, id].join(' ').toLowerCase()
  return words.every((word) => text.includes(word))
}

/** The first occurrence of each word; those that touch are one. */
function markedRanges(text: string, words: readonly string[]): [start: number, end: number][] {
  const lower = text.toLowerCase()
  const found = words.map((word) => ({ start: lower.indexOf(word), word })).filter(({ start }) => start >= 0)
  const ranges: [number, number][] = []
  for (const { start, word } of found.sort((a, b) => a.start - b.start)) {
    const last = ranges.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], start + word.length)
    else ranges.push([start, start + word.length])
  }
  return ranges
}

export function Highlight({ text, words }: { text: string; words: readonly string[] }) {
  const pieces: ReactNode[] = []
  let at = 0
  for (const [start, end] of markedRanges(text, words)) {
    pieces.push(text.slice(at, start), <mark key={start}>{text.slice(start, end)}</mark>)
    at = end
  }
  return [...pieces, text.slice(at)]
}
