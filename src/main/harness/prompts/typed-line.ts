const KEY_SEQUENCES = /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|O.)/g

/** What the human has written into an input line after more keys. Enter, Ctrl+C and Ctrl+U leave it empty. */
export function afterKeys(line: string, data: string): string {
  let text = line
  for (const key of data.replace(KEY_SEQUENCES, '')) {
    if ('\r\n\x03\x15'.includes(key)) text = ''
    else if ('\x7f\b'.includes(key)) text = text.slice(0, -1)
    else if (key >= ' ') text += key
  }
  return text
}
