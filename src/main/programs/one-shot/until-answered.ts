import { type Clock, nextTry, pause } from '#main/base/timing'
import type { FailedAnswer } from './answer.ts'

/** Timers stand still while the machine sleeps. */
const LOOK_MS = 10_000
const ASKS_AGAIN = 'Спрошу снова сам.'

interface LastingQuestion {
  /** Answers the failure when no model could be asked. */
  ask(isAgain: boolean): Promise<FailedAnswer | undefined>
  /** What the user reads about that. */
  tell(text: string): void
  /** Names what the user has chosen of programs, accounts and routes. Another choice may find a model at once. */
  choices(): string
  clock: Clock
  /** Ends the wait for the next try. */
  signal: AbortSignal
}

/** For a question from which the next step of a night's work follows: no outage and no limit of the model may lose it. */
export async function untilAnswered({ ask, tell, choices, clock, signal }: LastingQuestion): Promise<void> {
  let outages = 0
  let toldFor: string | undefined
  for (let isAgain = false; ; isAgain = true) {
    const chosen = choices()
    const failure = await ask(isAgain)
    if (!failure || signal.aborted) return
    const isOtherChoice = toldFor !== chosen
    const next = nextTry(isOtherChoice ? 0 : outages, clock.now(), failure.resetsAt)
    if (!next) return tell(failure.error)
    // He need not read it every time.
    if (isOtherChoice) tell(`${failure.error.replace(/\.$/, '')}. ${ASKS_AGAIN}`)
    toldFor = chosen
    outages = next.outages
    while (clock.now() < next.from && choices() === chosen && !signal.aborted) await pause(clock, LOOK_MS)
    if (signal.aborted) return
  }
}
