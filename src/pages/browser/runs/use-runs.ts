import { useCallback, useEffect, useState } from 'react'
import { useLoad } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { BrowserRunConfig, BrowserRunRecord, LocalModelState } from '#shared/browser'

const CLOCK_MS = 500

interface Known {
  runs: readonly BrowserRunRecord[]
  config: BrowserRunConfig
  local: LocalModelState
}

const watch = (changed: () => void) => yelto.onBrowserRunChanged(changed)

/** The run of the tab, else one that goes on elsewhere in the pane. */
const currentOf = (runs: readonly BrowserRunRecord[], tabId: string) =>
  runs.find((run) => [run.tabId, run.activeTabId].includes(tabId)) ?? runs.find(({ state }) => state === 'running')

export function useRuns(paneId: string, tabId: string) {
  const ask = useCallback(async (): Promise<Known | undefined> => {
    const answers = [yelto.browserRunList(paneId), yelto.browserRunConfig(), yelto.browserRunLocalStatus()] as const
    const [runs, config, local] = await Promise.all(answers)
    return runs && config && local && { runs, config, local }
  }, [paneId])
  const { value, error, reload } = useLoad(ask, { watch })
  const [busy, setBusy] = useState(false)
  const [failure, setFailure] = useState('')
  const run = value && currentOf(value.runs, tabId)

  /** Carries out what a control asks for. */
  async function act(work: () => unknown) {
    setFailure('')
    setBusy(true)
    try {
      await work()
      await reload()
    } catch (reason) {
      setFailure(messageOf(reason))
    }
    setBusy(false)
  }

  return { config: value?.config, local: value?.local, run, busy, error: failure || error, act }
}

/** The time, as long as something goes on. */
export function useNow(running: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!running) return
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [running])
  return now
}
