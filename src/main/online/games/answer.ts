import { objectIn, textOrEmpty } from '#shared/base'

const REMARK_LENGTH = 120

/** One line. */
const remarkOf = (say: unknown) =>
  textOrEmpty(say)
    .replace(/[\0-\x1f]/g, ' ')
    .slice(0, REMARK_LENGTH)

/** Finds a legal move, as the rules write it, in what an agent program has answered. */
export function parseAiMove(answer: string, legal: readonly string[]): { move: string; say: string } | undefined {
  const named = (text: string) => legal.find((move) => move.toLowerCase() === text.toLowerCase())
  const { move, say } = objectIn(answer) ?? {}
  // Cells have numbers for names, and some programs write those as numbers.
  const chosen = named(String(move).trim())
  if (chosen) return { move: chosen, say: remarkOf(say) }
  for (const word of answer.split(/[\s,;"'`]+/)) {
    const found = named(word)
    if (found) return { move: found, say: '' }
  }
}
