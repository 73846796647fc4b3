import { useEffect, useMemo, useRef } from 'react'
import { messageOf, serialQueue } from '#shared/base'

export interface Answer<T> {
  value?: T
  error?: string
}

/** So many times as long as an answer took, no other is asked for: one that is long keeps the keys of all panes waiting. */
const REST = 9
/** Also after a disk that gave no answer for minutes, or a night in which the computer slept. */
const MOST_REST_MS = 10_000

/**
 * Asks, and asks again at each new `revision`. The answer to an earlier question is dropped. That to an earlier revision
 * is not, and the next waits for it: while an agent writes without a pause, nothing would ever be shown.
 */
export function useAsking<T>(
  ask: () => Promise<T> | T,
  revision: number,
  onAnswer: (answer: Answer<T>) => void,
  delayMs = 0,
): void {
  const question = useMemo(() => ({ ask, turns: serialQueue() }), [ask])
  const wanted = useRef<typeof question>(undefined)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the revision is only a reason to ask again
  useEffect(() => {
    let newest = true
    const run = async () => {
      if (!newest) return
      const began = performance.now()
      let answer: Answer<T>
      try {
        answer = { value: await question.ask() }
      } catch (error) {
        answer = { error: messageOf(error) }
      }
      if (wanted.current === question) onAnswer(answer)
      const restMs = Math.min(REST * (performance.now() - began), MOST_REST_MS)
      await new Promise((resolve) => setTimeout(resolve, restMs))
    }
    wanted.current = question
    const timer = setTimeout(() => question.turns.run(run), delayMs)
    return () => {
      newest = false
      wanted.current = undefined
      clearTimeout(timer)
    }
  }, [question, revision, onAnswer, delayMs])
}
