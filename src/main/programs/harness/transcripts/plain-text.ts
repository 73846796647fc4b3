const FULL_LEN = 4000

const OPERATING_SYSTEM_COMMAND = /\x1b\][\s\S]*?(?:\x07|\x1b\\)/g
/** Full-screen programs move the cursor where others print blanks and line breaks. */
const CURSOR_RIGHT = /\x1b\[\d*C/g
const CURSOR_TO_PLACE = /\x1b\[[\d;]*H/g
const ESCAPE_SEQUENCE = /\x1b[[\]()#;?]*(?:\d[\d;]*)?[A-Za-z]/g
const CLEAR_SCREEN = '\x1b[2J'
const CONTROLS = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g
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

/** Looks no further than the last end of one: from each that has none, the rest of the text would be searched anew. */
function withoutSystemCommands(text: string): string {
  const end = Math.max(text.lastIndexOf('\x07'), text.lastIndexOf('\x1b\\')) + 2
  return text.slice(0, end).replace(OPERATING_SYSTEM_COMMAND, '') + text.slice(end)
}

const stripAnsi = (text: string): string =>
  withoutSystemCommands(text)
    .replace(CURSOR_RIGHT, ' ')
    .replace(CURSOR_TO_PLACE, '\n')
    .replace(ESCAPE_SEQUENCE, '')
    .replace(CONTROLS, '')

/** The last lines that a terminal printed and that were not cleared since, as one line. */
export const plainTail = (buffer: string, maxLines = 6): string =>
  stripAnsi(buffer.slice(Math.max(0, buffer.lastIndexOf(CLEAR_SCREEN))))
    .split(/[\r\n]+/)
    .map((line) => line.replace(BOX, ' ').trim())
    .filter(Boolean)
    .slice(-maxLines)
    .join(' ')
