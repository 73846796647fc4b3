/** One line, however it was broken and indented. */
export const foldSpaces = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** A text of at most `most` characters, the last of which says that it was longer. */
export const cut = (text: string, most: number): string =>
  text.length <= most ? text : `${text.slice(0, most - 1).toWellFormed()}…`

/** For texts whose beginning and end say the most. */
export function cutMiddle(text: string, limit: number): string {
  if (text.length <= limit) return text
  const mark = `\n[…опущено при сжатии, всего ${text.length} симв.]\n`
  if (limit <= mark.length) return text.slice(0, limit)
  const keep = limit - mark.length
  const head = Math.ceil(keep / 2)
  return text.slice(0, head).toWellFormed() + mark + text.slice(text.length - (keep - head)).toWellFormed()
}

/** The same as `cut` for names, which end with a whole word where there is one. */
export function cutWords(text: string, most: number): string {
  if (text.length <= most) return text
  const [whole] = /^.+(?=\s)/.exec(text.slice(0, most)) ?? []
  return whole ? `${whole.replace(/[\s,.;:—–-]+$/, '')}…` : cut(text, most)
}

const LONE_SURROGATE = /\\\\|\\ud[89a-f][\da-f]{2}/g

/**
 * For what agent programs read. Half of a character, as a cut text may end in, makes Codex skip the whole message, and model
 * services refuse every later turn of a conversation that holds it.
 */
export const wellFormedJson = (json: string): string =>
  json.includes('\\ud') ? json.replace(LONE_SURROGATE, (found) => (found === '\\\\' ? found : '\\ufffd')) : json

/** A sign by its number, where it must not work as itself. */
export const byNumber = (sign: string): string => `\\u${(sign.codePointAt(0) ?? 0).toString(16).padStart(4, '0')}`

/**
 * Signs that nobody sees, that turn the order around, or that look like a blank and are none for a shell. Emojis are
 * made with two of them.
 */
const MISLEADING = /(?![ \t\n]|\r\n|(?<=[\p{ExtPict}\p{EMod}]\ufe0f?)[\u200d\ufe0f])[\p{Cc}\p{Cf}\p{Z}\p{DI}\u2800]/gu

/** A command as the user must see it before he allows it. */
export const asWritten = (command: string): string => command.replace(MISLEADING, byNumber)

/** Signs that turn the order of letters around, and make a text look like another one. */
const REORDERING = /[\u202a-\u202e\u2066-\u2069]/g

/** For names and lines of files, in which the other invisible signs are at home. */
export const inWrittenOrder = (text: string): string => text.replace(REORDERING, byNumber)

/** As texts are searched: nobody types "ё" where "е" will do, and macOS writes "й" and "ё" as two characters. */
export const searchable = (text: string): string => text.normalize('NFC').toLowerCase().replaceAll('ё', 'е')

/** The words of a text, for long lists that are easier to read as one. */
export const words = (text: string): string[] => text.trim().split(/\s+/)
