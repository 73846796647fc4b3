import { useEffect, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { useSettingsStore } from '#pages/model/settings'
import { rememberUnmountedExits } from '../pane/fan-out.ts'
import { terminalPool } from './hosts.ts'
import { PooledTerminal } from './pooled-terminal.tsx'

/** Draws every terminal of the window; its root mounts it once. */
export function TerminalPool() {
  useEffect(rememberUnmountedExits, [])
  const items = useSyncExternalStore(terminalPool.subscribe, terminalPool.items)
  const asleep = usePaneRuntimeStore((state) => state.asleep)
  const mayShowSleep = useSettingsStore(({ settings }) => settings.paneSleepVisible !== false)
  const shown = items
    .filter(({ props }) => props.visible)
    .map(({ paneId }) => paneId)
    .sort()
    .join(',')

  useEffect(() => {
    yelto.reportShownPanes(shown ? shown.split(',') : [])
  }, [shown])

  useEffect(() => yelto.onPaneSleep((paneId) => usePaneRuntimeStore.getState().noteAsleep(paneId)), [])

  useEffect(() => {
    if (mayShowSleep) return
    for (const paneId of shown.split(',')) if (asleep[paneId]) usePaneRuntimeStore.getState().clearAsleep(paneId)
  }, [shown, asleep, mayShowSleep])

  // The main process ends the program of a sleeping pane once no window watches it any more.
  return items
    .filter(({ paneId, props }) => props.visible || !asleep[paneId])
    .map(({ paneId, host, props }) => createPortal(<PooledTerminal paneId={paneId} props={props} />, host, paneId))
}
