import { userMessage } from '#shared/platform'

/** The error that a page gets, in words for the user. */
export function forPage(error: unknown): unknown {
  if (!(error instanceof Error)) return error
  const text = userMessage(error)
  return text === error.message ? error : new Error(text, { cause: error })
}
