import { cut } from '#shared/base'

/** What an agent program said to one message. Ordinary failures are answers too. */
export type BrainAnswer =
  | { ok: true; text: string }
  | {
      ok: false
      error: string
      /** The program was killed, by the caller or for being late. */
      stopped?: boolean
      /** The session to be continued is gone. */
      sessionMissing?: boolean
      /** The session exists already, and can only be continued. */
      sessionInUse?: boolean
      /** An older version that does not know one of the options. */
      rejectedFlag?: boolean
    }

export const STOPPED: BrainAnswer = { ok: false, error: 'остановлено', stopped: true }

export const TURN_TIMEOUT_MS = 120_000
const BRIEF = 400

export const briefly = (text: string): string => cut(text.trim(), BRIEF)
