/** The machine may have been busy, and what was missing may be installed meanwhile. */
const AGAIN_MS = 60_000

/** Keeps a yes for the life of the process, and a no for a minute. `ask` never rejects. */
export function untilYes(ask: () => Promise<boolean>): () => Promise<boolean> {
  let answer: Promise<boolean> | undefined
  const forget = () => {
    answer = undefined
  }
  return () => {
    answer ??= ask().then((isYes) => {
      if (!isYes) setTimeout(forget, AGAIN_MS).unref()
      return isYes
    })
    return answer
  }
}
