import { useEffect, useState } from 'react'
import { getPopoutWorkspaceId } from '#pages/kit/system'
import { getTheme, lastTheme, wearTheme } from '#pages/kit/themes'
import { explainInvalidFields } from '#pages/kit/ui'
import { joinParts, type Page, PageContext } from '#pages/model/parts'
import { followSettings, useSettingsStore } from '#pages/model/settings'
import { initAgentStatuses } from '#pages/model/statuses'
import { useBoot } from './boot.ts'
import { followMainProcess } from './main-events.ts'
import { MainWindow } from './main-window.tsx'
import { PARTS } from './parts.ts'
import { PopoutWindow } from './popout-window.tsx'
import './root.css'

/** What the page needs whatever features it has. */
const BASIC_WATCHERS = [explainInvalidFields, followSettings, followMainProcess, initAgentStatuses]

/** The root of the main window and of every window of a single workspace. */
export function MainApp() {
  const [page] = useState(() => joinParts(PARTS))
  useWatchers(page)
  useTheme()
  const boot = useBoot()
  const popoutId = getPopoutWorkspaceId()
  return (
    <PageContext value={page}>
      {popoutId === null ? <MainWindow boot={boot} /> : <PopoutWindow workspaceId={popoutId} boot={boot} />}
    </PageContext>
  )
}

function useWatchers({ watchers }: Page): void {
  useEffect(() => {
    const ends = [...BASIC_WATCHERS, ...Object.values(watchers)].map((start) => start())
    return () => {
      for (const end of ends) end()
    }
  }, [watchers])
}

function useTheme(): void {
  // Until the settings are there the page keeps the theme with which it started.
  const themeId = useSettingsStore(({ settings, loaded }) => (loaded ? settings.themeId : lastTheme().id))
  useEffect(() => {
    wearTheme(getTheme(themeId))
  }, [themeId])
}
