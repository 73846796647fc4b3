import { useRef, useState } from 'react'
import { messageOf } from '#shared/base'

/** One request at a time: another one is dropped. What it answers, or why it failed, is told to the user. */
export function useRunner() {
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState('')
  const running = useRef(false)

  /** Beside all others, and never dropped: for what protects the user, such as to hide, stop or revoke. */
  async function runAtOnce(action: () => Promise<unknown>) {
    setMessage('')
    try {
      const told = await action()
      if (typeof told === 'string') setMessage(told)
    } catch (error) {
      setMessage(messageOf(error))
    }
  }

  async function run(action: () => Promise<unknown>) {
    if (running.current) return
    running.current = true
    setBusy(true)
    await runAtOnce(action)
    running.current = false
    setBusy(false)
  }

  return { busy, message, run, runAtOnce, tell: setMessage }
}
