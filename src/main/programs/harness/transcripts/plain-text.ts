import { outputText } from '#shared/programs/terminals'

const FULL_LEN = 4000

const CLEAR_SCREEN = '\x1b[2J'
/** Begins only where the blanks do: from each of them anew, a model's endless row of blanks would take seconds. */
const LINE_ENDS = /(?<![ \t])[ \t]+$/gm
const BOX = /[│┃║╭╮╰╯─━═┌┐└┘]/g

/** An answer as pages show it, and as two copies of one answer are compared. */
export function fullText(text: string): string {
  const tidy = text
    .replace(/\r\n?/g, '\n')
    .replace(LINE_ENDS, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
  return tidy.length > FULL_LEN ? `${tidy.slice(0, FULL_LEN - 1).trimEnd()}…` : tidy
}

/** The last lines that a terminal printed and that were not cleared since, as one line. */
export const plainTail = (buffer: string, maxLines = 6): string =>
  outputText(buffer.slice(Math.max(0, buffer.lastIndexOf(CLEAR_SCREEN))))
    .split(/[\r\n]+/)
    .map((line) => line.replace(BOX, ' ').trim())
    .filter(Boolean)
    .slice(-maxLines)
    .join(' ')
