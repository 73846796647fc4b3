const LONGEST = 100
const MOST_WORDS = 5

const wordsOf = (text: string): string[] => text.split(/\s+/).filter(Boolean)

/** Without the punctuation that belongs to the sentence and not to the name. */
const bare = (words: readonly string[]): string =>
  words
    .join(' ')
    .replace(/^[«"'“„([{]+/, '')
    .replace(/[»"'”“)\]},;:!?…]*\.?[»"'”“)\]},;:!?…]*$/, '')

export interface Correction {
  from: string
  to: string
}

/** The few words that the user put right in a dictated text; nothing when he rewrote it. */
export function voiceCorrection(before: string, after: string): Correction | undefined {
  const [old, now] = [wordsOf(before), wordsOf(after)]
  while (old.length > 0 && now.length > 0 && old[0] === now[0]) {
    old.shift()
    now.shift()
  }
  while (old.length > 0 && now.length > 0 && old.at(-1) === now.at(-1)) {
    old.pop()
    now.pop()
  }
  const [from, to] = [bare(old), bare(now)]
  const isName = (text: string, words: readonly string[]) =>
    text !== '' && text.length <= LONGEST && words.length <= MOST_WORDS
  return from !== to && isName(from, old) && isName(to, now) ? { from, to } : undefined
}
