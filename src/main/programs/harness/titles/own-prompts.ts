import { isHandshake } from '#shared/programs/canon'
import { CONTINUATIONS } from '#shared/programs/harness'

/** Programs call a conversation after its first prompt, of which they may show only the beginning. */
export function isOwnPrompt(title: string): boolean {
  const shown = title
    .trim()
    .replace(/(?:…|\.{3})$/, '')
    .trimEnd()
  return isHandshake(title) || (shown !== '' && CONTINUATIONS.some((prompt) => prompt.startsWith(shown)))
}
