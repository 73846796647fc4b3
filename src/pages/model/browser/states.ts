import { useMemo } from 'react'
import { create } from 'zustand'
import type { BrowserPaneState, BrowserTabView } from '#shared/browser'

/** What the main process last said of each browser pane that this window has open. */
const useStates = create<Readonly<Record<string, BrowserPaneState | undefined>>>(() => ({}))

export const browserStateOf = (paneId: string): BrowserPaneState | undefined => useStates.getState()[paneId]

export const dropBrowserState = (paneId: string): void => useStates.setState(({ [paneId]: _, ...rest }) => rest, true)

function applyBrowserState(state: BrowserPaneState): void {
  if (state.paneId) useStates.setState({ [state.paneId]: state })
}

export const initBrowserStates = (): (() => void) => yelto.onBrowserState(applyBrowserState) ?? (() => {})

/** A blank state until the first one has come. */
export function useBrowserState(paneId: string): BrowserPaneState {
  const state = useStates((states) => states[paneId])
  return useMemo(
    () => state ?? { paneId, owned: false, profileId: '', tabs: [], activeTabId: '', error: null },
    [state, paneId],
  )
}

export const activeTabOf = ({ tabs, activeTabId }: BrowserPaneState): BrowserTabView | undefined =>
  tabs.find(({ id }) => id === activeTabId) ?? tabs[0]
