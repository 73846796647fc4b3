import { useCallback, useEffect, useState } from 'react'
import { syncModeFromSettings, type UiMode, useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { useProfileStore } from '#pages/profiles'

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
  const { screens } = usePage()
  const [booted, setBooted] = useState(false)
  const workspacesLoaded = useStore(({ loaded }) => loaded)
  const settingsLoaded = useSettingsStore(({ loaded }) => loaded)

  useEffect(() => {
    const offered = (mode: UiMode) => mode === 'code' || mode in screens
    // A window may remember a mode that this page can't show.
    if (!offered(useChromeStore.getState().mode)) useChromeStore.setState({ mode: 'code' })
    const { uiMode } = useSettingsStore.getState().settings
    if (settingsLoaded && offered(uiMode)) syncModeFromSettings(uiMode)
  }, [settingsLoaded, screens])

  useEffect(() => {
    if (booted || !workspacesLoaded || !settingsLoaded) return
    const { startOnDashboard } = useSettingsStore.getState().settings
    if (startOnDashboard !== false && screens.dashboard) useStore.getState().openDashboard()
    setBooted(true)
  }, [booted, workspacesLoaded, settingsLoaded, screens])

  return booted && workspacesLoaded && settingsLoaded
}
