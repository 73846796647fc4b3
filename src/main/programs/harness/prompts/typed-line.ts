import { emptyTyped, feedTyped, type TypedState } from '#shared/programs/terminals'

/** Shift+Enter, and a line end inside a paste, begin a new line of the same draft. */
const NEW_LINES = /\x1b\r|\x1b\[200~[\s\S]*?\x1b\[201~/g
const CTRL_C = '\x03'
/** Enter, Ctrl+C and Ctrl+U. */
const EMPTYING = ['\r', CTRL_C, '\x15']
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
export function afterKeys(line: TypedState | undefined, data: string): TypedState {
  const stopped = data.lastIndexOf(CTRL_C)
  const { draft, behind } = feedTyped((stopped < 0 && line) || emptyTyped(), data.slice(stopped + 1))
  if (draft.length > REMEMBERED) return { draft: draft.slice(0, REMEMBERED), submitted: [] }
  return { draft, behind, submitted: [] }
}
