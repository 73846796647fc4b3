import { useState } from 'react'
import { useLoad } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { BrowserChecks } from '#shared/browser'

const NOTHING: BrowserChecks = { scenarios: [], runs: [] }
const ask = () => yelto.browserChecksList()
const watch = (changed: () => void) => yelto.onBrowserChecksChanged(changed)

/** The saved checks and their runs as they are now, and the dialog's requests: one at a time. */
export function useChecks() {
  const load = useLoad(ask, { watch })
  const [busy, setBusy] = useState(false)
  const [failure, setFailure] = useState('')
  return {
    ...(load.value ?? NOTHING),
    busy,
    error: failure || load.error,
    fail: setFailure,
    async act(run: () => unknown) {
      if (busy) return
      setBusy(true)
      setFailure('')
      try {
        await run()
      } catch (error) {
        setFailure(messageOf(error))
      } finally {
        setBusy(false)
      }
    },
    reload: load.reload,
  }
}

export type Checks = ReturnType<typeof useChecks>
