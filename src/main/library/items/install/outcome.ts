import type { InstallProgress, InstallResult } from '#shared/library/items'

type Failure = Extract<InstallResult, { ok: false }>

/** Tells the page that asked how an install goes on. */
export type Report = (phase: InstallProgress['phase'], line: string) => void

/** Ends an install or a removal with an answer for the user. */
export class Refusal extends Error {
  constructor(
    readonly code: Failure['code'],
    message: string,
    readonly stderrTail?: string,
  ) {
    super(message)
  }
}

/** Claude Code was ended, by the user or because it took too long. */
export const stopped = (signal: AbortSignal): Refusal =>
  new Refusal(
    'cancelled',
    signal.aborted ? 'Установка отменена.' : 'Claude Code слишком долго не заканчивал, установка остановлена.',
  )

/** So much of what a program said about its failure is kept. */
const TAIL_LENGTH = 2000

export const tailOf = (text: string): string => text.slice(-TAIL_LENGTH)
