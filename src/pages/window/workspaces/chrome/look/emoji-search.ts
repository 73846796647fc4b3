import { ofApplication } from '#pages/kit/system'
import { onlyTexts } from '#shared/base'
import { EMOJI_ALL, type Emoji } from './emoji-table.ts'

/** Two rows of the picker. */
const RECENT_MAX = 16

export function searchEmoji(query: string): readonly Emoji[] {
  const wanted = query.trim()
  const words = wanted.toLowerCase()
  return EMOJI_ALL.filter(({ e, k }) => k.includes(words) || e === wanted)
}

export const readRecent = (): string[] => onlyTexts(ofApplication.readJson('yelto.emojiRecent'))

export function rememberEmoji(emoji: string): void {
  if (!emoji) return
  const others = readRecent().filter((recent) => recent !== emoji)
  ofApplication.write('yelto.emojiRecent', JSON.stringify([emoji, ...others].slice(0, RECENT_MAX)))
}
