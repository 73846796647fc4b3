/** Ordinary output of this length is parsed in well under a millisecond. */
const STEP_CHARACTERS = 8192
/** A reset, a scroll by a whole screen or a new palette takes up to a millisecond, and only a few characters. */
const STEP_COSTLY = 16

/** The start of every sequence but those known to be cheap: colours, moves of the cursor, erasing in a line. */
const COSTLY = /\x1b(?!\[[\d;:]*[mA-HKX])|[\x9b\x9d]/g

/**
 * The part of the output, from `from` on, that a terminal parses before it looks at the clock again. The terminal puts
 * together what a step cuts in two.
 */
export function nextParseStep(output: string, from: number): string {
  const step = output.slice(from, from + STEP_CHARACTERS)
  COSTLY.lastIndex = 0
  for (let count = 0; count < STEP_COSTLY; count++) if (!COSTLY.test(step)) return step
  return step.slice(0, COSTLY.lastIndex)
}
