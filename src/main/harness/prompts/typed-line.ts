const KEY_SEQUENCES = /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|O.)/g
/** Shift+Enter, and a line end inside a paste, begin a new line of the same draft. */
const NEW_LINES = /\x1b\r|\x1b\[200~[\s\S]*?\x1b\[201~/g

/** What the human has written into an input line after more keys. Enter, Ctrl+C and Ctrl+U leave it empty. */
export function afterKeys(line: string, data: string): string {
  let text = line
  const keys = data.replace(NEW_LINES, (lines) => lines.replaceAll('\r', '\n')).replace(KEY_SEQUENCES, '')
  for (const key of keys) {
    if ('\r\x03\x15'.includes(key)) text = ''
    else if ('\x7f\b'.includes(key)) text = text.slice(0, -1)
    else if (key >= ' ' || key === '\n') text += key
  }
  return text
}
