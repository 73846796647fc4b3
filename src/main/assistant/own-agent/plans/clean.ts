/** A text as it may be typed into a terminal: no control characters but line breaks, no runs of blanks. */
export function sanitizePrompt(given: string): string {
  const typed = Array.from(given, (character) => {
    const code = character.codePointAt(0) ?? 0
    return (code < 32 && character !== '\n') || code === 127 ? ' ' : character
  }).join('')
  const lines = typed.split('\n').map((line) => line.replace(/\s+/g, ' ').trimEnd())
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** The same as one line of at most `length` characters. Cleaned again, it stays as it is. */
export const oneLine = (given: string, length: number): string =>
  sanitizePrompt(given)
    .replace(/\s+/g, ' ')
    .slice(0, length)
    // Half of a character that takes two units.
    .replace(/[\ud800-\udbff]$/, '')
    .trim()
