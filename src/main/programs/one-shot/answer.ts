import { cut } from '#shared/base'
import { type ProgramFailure, programFailure } from '#shared/programs/harness'
import type { Provider } from './arguments.ts'
import { inUsersWords } from './texts.ts'

/** What an agent program said to one message. Ordinary failures are answers too. */
export type BrainAnswer = { ok: true; text: string } | FailedAnswer

export interface FailedAnswer {
  ok: false
  error: string
  /** Why, where the user or the caller can do something about it. `session`: the one to be continued is gone. */
  failure?: ProgramFailure['kind']
  /** The end of the limit at which the program has stopped, when it names that. */
  resetsAt?: number
  /** The session exists already, and can only be continued. */
  sessionInUse?: boolean
  /** An older version that does not know one of the options. */
  rejectedFlag?: boolean
}

/** The caller has ended the program. */
export const STOPPED: BrainAnswer = { ok: false, error: 'остановлено' }

export const TURN_TIMEOUT_MS = 120_000
export const LATE: BrainAnswer = { ok: false, error: `YeltoAgent не ответил за ${TURN_TIMEOUT_MS / 1000} с` }

const BRIEF = 400

const SESSION_IN_USE = /already in use/i

/** What the program said when it could not answer: in the last record of its output or before its end. */
export function failedAnswer(engine: Provider, said: string, otherwise: string): FailedAnswer {
  const { kind, resetsAt } = programFailure(said, Date.now()) ?? {}
  return {
    ok: false,
    error: cut(inUsersWords(engine, said).trim(), BRIEF) || otherwise,
    ...(kind && { failure: kind }),
    ...(resetsAt && { resetsAt }),
    ...(SESSION_IN_USE.test(said) && { sessionInUse: true }),
  }
}
