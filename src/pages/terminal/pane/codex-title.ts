const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/
const SHORTENED = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{4,11}(?:\.\.\.|…)$/

/** Codex turns a Braille character in front of its title while it works. */
const withoutSpinner = (title: string): string =>
  title
    .replace(/\p{Script=Braille}/gu, '')
    .replace(/\s+\|/g, ' |')
    .trim()

/** The session that Codex names in its window title, in full or shortened. */
export function codexTerminalSessionRef(title: string): string | undefined {
  const [program, session] = withoutSpinner(title).toLowerCase().split(' | ')
  const named = session?.trim() ?? ''
  return program === 'codex' && (UUID.test(named) || SHORTENED.test(named)) ? named : undefined
}

export function codexTerminalSessionId(title: string): string | undefined {
  const named = codexTerminalSessionRef(title)
  return named && UUID.test(named) ? named : undefined
}
