import { useRef, useState } from 'react'
import { messageOf } from '#shared/base'

/** One request at a time: another one is dropped. What it answers, or why it failed, is told to the user. */
export function useRunner() {
  const [busy, setBusy] = useState(false)
  const [message, setMessage] = useState('')
  const running = useRef(false)

  async function run(action: () => Promise<unknown>) {
    if (running.current) return
    running.current = true
    setBusy(true)
    setMessage('')
    try {
      const told = await action()
      if (typeof told === 'string') setMessage(told)
    } catch (error) {
      setMessage(messageOf(error))
    }
    running.current = false
    setBusy(false)
  }

  return { busy, message, run, tell: setMessage }
}
