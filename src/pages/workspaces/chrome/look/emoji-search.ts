import { readList, writeList } from '../kept-list.ts'
import { EMOJI_ALL, type Emoji } from './emoji-table.ts'

const RECENT_KEY = 'yelto.emojiRecent'
/** Two rows of the picker. */
const RECENT_MAX = 16

export function searchEmoji(query: string): readonly Emoji[] {
  const wanted = query.trim()
  const words = wanted.toLowerCase()
  return EMOJI_ALL.filter(({ e, k }) => k.includes(words) || e === wanted)
}

export const readRecent = (): string[] => readList(RECENT_KEY)

export function rememberEmoji(emoji: string): void {
  if (!emoji) return
  const others = readRecent().filter((recent) => recent !== emoji)
  writeList(RECENT_KEY, [emoji, ...others].slice(0, RECENT_MAX))
}
