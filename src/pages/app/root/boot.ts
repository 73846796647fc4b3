import { useCallback, useEffect, useState } from 'react'
import { syncModeFromSettings } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { useProfileStore } from '#pages/window/profiles'

export interface Boot {
  /** Empty while nothing failed. */
  error: string
  retry(): void
}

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
    yelto.statsRecord?.('app_started')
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
    if (startOnDashboard !== false) useStore.getState().openDashboard()
    setBooted(true)
  }, [booted, workspacesLoaded, settingsLoaded])

  return booted && workspacesLoaded && settingsLoaded
}
