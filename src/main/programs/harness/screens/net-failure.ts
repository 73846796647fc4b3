import { ANSWER_CUT_OFF, OF_CERTIFICATE } from '#shared/programs/harness'

/** The service was not reached, or it went away in the middle of an answer. */
export type NetFailureKind = 'unreachable' | 'mid-stream'

const UNREACHABLE =
  /^(?:unable to connect to api|connection dropped|connection refused|can't reach the api server|no internet route|request timed out)/i

/** The network failure that an error text of an agent program tells of; none for any other error. */
export function netFailureKind(text: string): NetFailureKind | undefined {
  const message = text
    .trim()
    .replace(/^api error:/i, '')
    .replaceAll('’', "'")
    .trim()
  if (OF_CERTIFICATE.test(message)) return undefined
  if (ANSWER_CUT_OFF.test(message)) return 'mid-stream'
  return UNREACHABLE.test(message) ? 'unreachable' : undefined
}

const LOST_CONNECTION =
  /transport|dns|resolve|timed? ?out|error sending request|connection (?:refused|reset|error|closed)/i

/** The kind of failure that Codex shows above its input line, which is always one of the network. */
export const codexFailureKind = (text: string): NetFailureKind =>
  /before completion|before response\.completed|incomplete response/i.test(text) && !LOST_CONNECTION.test(text)
    ? 'mid-stream'
    : 'unreachable'
