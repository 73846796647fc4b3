const OPERATING_SYSTEM_COMMAND = /\x1b\][\s\S]*?(?:\x07|\x1b\\)/g
/** Full-screen programs move the cursor where others print blanks and line breaks. */
const CURSOR_RIGHT = /\x1b\[\d*C/g
const CURSOR_TO_PLACE = /\x1b\[[\d;]*H/g
const ESCAPE_SEQUENCE = /\x1b[[\]()#;?]*(?:\d[\d;]*)?[A-Za-z]/g
const CONTROLS = /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g

/** Looks no further than the last end of one: from each that has none, the rest of the text would be searched anew. */
function withoutSystemCommands(text: string): string {
  const end = Math.max(text.lastIndexOf('\x07'), text.lastIndexOf('\x1b\\')) + 2
  return text.slice(0, end).replace(OPERATING_SYSTEM_COMMAND, '') + text.slice(end)
}

/** What a terminal's output says. */
export const outputText = (text: string): string =>
  withoutSystemCommands(text)
    .replace(CURSOR_RIGHT, ' ')
    .replace(CURSOR_TO_PLACE, '\n')
    .replace(ESCAPE_SEQUENCE, '')
    .replace(CONTROLS, '')
