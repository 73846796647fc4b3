import { useRef, useState } from 'react'
import { messageOf } from '#shared/base'

export interface Outcome {
  kind: 'done' | 'fail'
  text: string
}

/** Runs one piece of work at a time and keeps what came of the last; a second click meanwhile does nothing. */
export function useWork() {
  const running = useRef(false)
  const [busy, setBusy] = useState(false)
  const [outcome, setOutcome] = useState<Outcome>()

  /** `work` answers what to tell of its success, if anything; `after` follows also a failure. */
  async function run(work: () => Promise<string | undefined>, after?: () => unknown): Promise<void> {
    if (running.current) return
    running.current = true
    setBusy(true)
    setOutcome(undefined)
    try {
      const text = await work()
      if (text) setOutcome({ kind: 'done', text })
    } catch (error) {
      setOutcome({ kind: 'fail', text: messageOf(error) })
    }
    await after?.()
    running.current = false
    setBusy(false)
  }
  return { busy, outcome, run }
}
