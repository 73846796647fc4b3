/** What we write for a message of which nothing can be carried, such as another program's instructions. */
export const EMPTY_USER_TEXT = '(пустое сообщение)'

const PASTE_TAG = /<\/?pasted_content\b[^>]*>/g

/**
 * What the user wrote in the text of a user record. Commands and their output are recorded there too, in tags, and
 * give nothing; a longer paste stands in a tag as well, and is the user's.
 */
export function claudeUserWords(recorded: string): string {
  const text = recorded.trim()
  return text.startsWith('<') && !text.startsWith('<pasted_content') ? '' : text.replace(PASTE_TAG, '').trim()
}
