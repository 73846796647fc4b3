import { create } from 'zustand'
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

export const ProfileDot = ({ profile }: { profile?: BrowserProfile }) => (
  <span className="browser-dot" style={{ background: profile?.color ?? '#7c5cff' }} />
)
