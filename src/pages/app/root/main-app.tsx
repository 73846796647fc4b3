import { useEffect, useState } from 'react'
import { getPopoutWorkspaceId } from '#pages/kit/system'
import { applyUiTheme, getTheme } from '#pages/kit/themes'
import { useSettingsStore } from '#pages/model/settings'
import { useBoot } from './boot.ts'
import { followMainProcess } from './main-events.ts'
import { MainWindow } from './main-window.tsx'
import { connectPage, page } from './page.ts'
import { PopoutWindow } from './popout-window.tsx'
import './root.css'

/** The root of the main window and of every window of a single workspace. */
export function MainApp() {
  // Once, and before the views below read what it connects.
  useState(connectPage)
  useWatchers()
  useTheme()
  const boot = useBoot()
  const popoutId = getPopoutWorkspaceId()
  return popoutId === null ? <MainWindow boot={boot} /> : <PopoutWindow workspaceId={popoutId} boot={boot} />
}

function useWatchers(): void {
  useEffect(() => {
    const ends = [followMainProcess, ...page.watchers].map((start) => start())
    return () => {
      for (const end of ends) end()
    }
  }, [])
}

function useTheme(): void {
  const themeId = useSettingsStore(({ settings }) => settings.themeId)
  useEffect(() => {
    const theme = getTheme(themeId)
    applyUiTheme(theme)
    // A window whose frame belongs to the system has no buttons to colour.
    void globalThis.yelto?.windowSetTitleBarOverlay?.({ color: theme.ui.bg, symbolColor: theme.ui.textDim })
  }, [themeId])
}
