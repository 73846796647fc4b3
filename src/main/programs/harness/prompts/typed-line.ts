const KEY_SEQUENCES = /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|O.)/g
/** Shift+Enter, and a line end inside a paste, begin a new line of the same draft. */
const NEW_LINES = /\x1b\r|\x1b\[200~[\s\S]*?\x1b\[201~/g
/** Enter, Ctrl+C and Ctrl+U. */
const EMPTYING = ['\r', '\x03', '\x15']
/** Of a long paste, which goes along when the program starts anew. */
const REMEMBERED = 500_000

/** All control keys but those that delete a letter, and new lines. */
const EDITING = /[\x01-\x07\t\v-\x1f]/

/** Whether the human sends his line, and does not only begin a new one in it. */
export const sendsLine = (data: string): boolean => data.replace(NEW_LINES, '').includes('\r')

/** Whether only the screen tells what the line holds: the human has recalled, completed or rearranged it since it began. */
export function isEdited(before: boolean, data: string): boolean {
  const keys = data.replace(NEW_LINES, '')
  const emptied = Math.max(...EMPTYING.map((key) => keys.lastIndexOf(key)))
  return (before && emptied < 0) || EDITING.test(keys.slice(emptied + 1))
}

/** What the human has written into an input line after more keys. */
export function afterKeys(line: string, data: string): string {
  const keys = data
    .replace(NEW_LINES, (lines) => lines.slice(0, REMEMBERED).replaceAll('\r', '\n'))
    .replace(KEY_SEQUENCES, '')
  const emptied = Math.max(...EMPTYING.map((key) => keys.lastIndexOf(key)))
  let text = emptied < 0 ? line : ''
  for (const key of keys.slice(emptied + 1, emptied + 1 + REMEMBERED)) {
    if ('\x7f\b'.includes(key)) text = text.slice(0, -1)
    else if (key >= ' ' || key === '\n') text += key
  }
  return text
}
