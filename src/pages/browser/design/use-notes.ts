import { useCallback, useState } from 'react'
import { useLoad } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { DesignNote } from '#shared/browser'

export interface Notes {
  list: readonly DesignNote[]
  busy: boolean
  /** The last failure or success. */
  message: string
  /** One request at a time; then the notes are read anew, and with them which are stale. */
  act(run: () => unknown): Promise<void>
  tell(message: string): void
}

export function useNotes(root: string): Notes {
  const load = useLoad(useCallback(() => yelto.designList(root), [root]))
  const [busy, setBusy] = useState(false)
  const [message, tell] = useState('')
  return {
    list: load.value ?? [],
    busy,
    message: message || load.error,
    tell,
    async act(run) {
      if (busy) return
      setBusy(true)
      tell('')
      try {
        await run()
        await load.reload()
      } catch (error) {
        tell(messageOf(error))
      } finally {
        setBusy(false)
      }
    },
  }
}
