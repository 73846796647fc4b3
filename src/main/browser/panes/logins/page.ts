import type { WebView } from '#desktop'
import { type BrowserTabRecord, profileOf, type TabPlace } from '../records.ts'

/** A page with a login form: of a tab, or of the sign-in window that an agent works in. */
export interface LoginPage {
  view?: WebView
  url: string
  profileId: string
  /** Keeps an agent that drives the page from reading there what the application has filled in. */
  holder: Pick<BrowserTabRecord, 'driver' | 'secret' | 'log'>
}

export const loginPageOf = (place: TabPlace): LoginPage => {
  const { tab } = place
  return { view: tab.view, url: tab.url, profileId: profileOf(place), holder: tab }
}
