/** A text as it may be typed into a terminal: no blanks but the plain one and line breaks. Code keeps its indents. */
export function sanitizePrompt(given: string): string {
  const typed = Array.from(given, (character) => {
    const code = character.codePointAt(0) ?? 0
    return character !== '\n' && (code < 32 || code === 127 || /\s/.test(character)) ? ' ' : character
  }).join('')
  const lines = typed.split('\n').map((line) => line.trimEnd())
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** `sanitizePrompt` as one line of at most `length` characters. Cleaned again, the line stays as it is. */
export const oneLine = (given: string, length: number): string =>
  sanitizePrompt(given)
    .replace(/\s+/g, ' ')
    .slice(0, length)
    // Half of a character that takes two units.
    .replace(/[\ud800-\udbff]$/, '')
    .trim()
