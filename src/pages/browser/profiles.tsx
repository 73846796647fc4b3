import { create } from 'zustand'
import { browserStateOf } from '#pages/model/browser'
import { useStore } from '#pages/model/workspaces'
import type { BrowserProfile, BrowserProfiles } from '#shared/browser'
import './browser.css'

/** The page's copy of the main process's file. */
export const useBrowserProfiles = create<BrowserProfiles>(() => ({ profiles: [], defaultId: '' }))

export const setProfiles = (file: BrowserProfiles): void => useBrowserProfiles.setState(file)

export function refreshProfiles(): void {
  yelto
    .browserProfilesList()
    .then(setProfiles, (error) => console.error('[browser] не удалось получить профили:', error))
}

export const profileById = ({ profiles, defaultId }: BrowserProfiles, wanted?: string): BrowserProfile | undefined =>
  profiles.find(({ id }) => id === wanted) ?? profiles.find(({ id }) => id === defaultId)

/**
 * Call it before another profile becomes that of new panes, in a workspace or everywhere: those that there are, and the
 * agents in them, keep their logins after a restart too.
 */
export function keepProfileOfPanes(workspaceId?: string): void {
  const { workspaces, setPaneBrowserProfile } = useStore.getState()
  const { defaultId } = useBrowserProfiles.getState()
  for (const { id, panes } of workspaces) {
    if (workspaceId && id !== workspaceId) continue
    const unnamed = panes.filter(({ agent, browser }) => agent === 'browser' && !browser?.profileId)
    for (const pane of unnamed) setPaneBrowserProfile(id, pane.id, browserStateOf(pane.id)?.profileId || defaultId)
  }
}

export const ProfileDot = ({ profile }: { profile?: BrowserProfile }) => (
  <span className="browser-dot" style={{ background: profile?.color ?? '#7c5cff' }} />
)
