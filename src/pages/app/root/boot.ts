import { useCallback, useEffect, useState } from 'react'
import { isPopoutWindow, ofPage } from '#pages/kit/system'
import { syncModeFromSettings } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { useProfileStore } from '#pages/window/profiles'

export interface Boot {
  /** Empty while nothing failed. */
  error: string
  retry(): void
}

const screenBefore = () => ofPage.read('yelto.screen')

const UNKNOWN = 'Не удалось загрузить проекты и настройки.'

/** Loads the workspaces and the settings when the page opens. */
export function useBoot(): Boot {
  const [error, setError] = useState('')

  const load = useCallback(async () => {
    setError('')
    try {
      await Promise.all([useStore.getState().init(), useSettingsStore.getState().load()])
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || UNKNOWN)
    }
  }, [])

  useEffect(() => {
    void load()
    void useProfileStore.getState().refresh()
    if (!isPopoutWindow() && !screenBefore()) yelto.statsRecord('app_started')
  }, [load])

  return { error, retry: load }
}

/** Whether the main window has its stores and its first screen, which is chosen once. */
export function useBooted(): boolean {
  const [booted, setBooted] = useState(false)
  const workspacesLoaded = useStore(({ loaded }) => loaded)
  const settingsLoaded = useSettingsStore(({ loaded }) => loaded)

  useEffect(() => {
    if (settingsLoaded) syncModeFromSettings(useSettingsStore.getState().settings.uiMode)
  }, [settingsLoaded])

  useEffect(() => {
    if (booted || !workspacesLoaded || !settingsLoaded) return
    const { startOnDashboard } = useSettingsStore.getState().settings
    const before = screenBefore()
    if (before ? before === 'dashboard' : startOnDashboard !== false) useStore.getState().openDashboard()
    setBooted(true)
  }, [booted, workspacesLoaded, settingsLoaded])

  useEffect(() => {
    if (!booted) return
    const keep = ({ screen }: { screen: string }) => ofPage.write('yelto.screen', screen)
    keep(useStore.getState())
    return useStore.subscribe(keep)
  }, [booted])

  return booted && workspacesLoaded && settingsLoaded
}
