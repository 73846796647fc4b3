import { activeProfileEntry, activeProfileId, DEFAULT_PROFILE_ID } from '#main/base/platform'

/** The window's colours until its page reports those of its theme. */
export const DEFAULT_CHROME = { color: '#0a0a0a', symbolColor: '#a1a1a1' }

export function windowTitle(): string {
  const { emoji, name } = activeProfileEntry()
  return activeProfileId() === DEFAULT_PROFILE_ID ? 'YeltoCode' : `YeltoCode — ${emoji && `${emoji} `}${name}`
}

/** What the first window shows before its page has drawn. */
export const firstLook = () => ({ title: windowTitle(), backgroundColor: DEFAULT_CHROME.color })
