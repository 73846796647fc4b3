import { useState } from 'react'
import { messageOf } from '#shared/base'

/** Runs what a control asks for, and keeps the reason of a failure to be shown beside it. */
export function useTask() {
  const [running, setRunning] = useState(0)
  const [error, setError] = useState('')
  async function run(task: () => unknown): Promise<void> {
    setRunning((count) => count + 1)
    setError('')
    try {
      await task()
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setRunning((count) => count - 1)
    }
  }
  return { busy: running > 0, error, run }
}
