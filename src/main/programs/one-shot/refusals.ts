import { foldSpaces } from '#shared/base'
import type { Provider } from './arguments.ts'

/** What Claude Code says when the user's organisation lets nobody in by subscription. */
export const ACCESS_DISABLED = 'Your organization has disabled Claude subscription access for Claude Code'

export const claudeAccessDisabled = (text: string): boolean =>
  foldSpaces(text.replace(/\x1b\[[0-?]*[ -/]*[@-~]/g, ''))
    .toLowerCase()
    .includes(ACCESS_DISABLED.toLowerCase())

/** Whether the program did not start because it is older than one of the options. */
export const optionRejected = (stderr: string): boolean =>
  /unknown option|unrecognized|invalid option|error: option|unexpected argument/i.test(stderr)

/**
 * Asks the chosen program, and Codex in the place of a Claude Code that is closed to the user. `refusalIn` picks the words
 * of an answer that may say so; the second question gets that answer too.
 */
export async function askOrCodex<Chosen extends { engine: Provider; model: string }, Answer>(
  chosen: Chosen,
  ask: (chosen: Chosen, refused?: Answer) => Promise<Answer>,
  refusalIn: (answer: Answer) => string,
): Promise<Answer> {
  const answer = await ask(chosen)
  if (chosen.engine !== 'claude' || !claudeAccessDisabled(refusalIn(answer))) return answer
  // The model is one of Claude Code's.
  return ask({ ...chosen, engine: 'codex', model: '' }, answer)
}
