import type { SaveOffer } from './logins.ts'
import type { PickView } from './picks.ts'

/** In one pane. */
export const MAX_TABS = 16

export interface BrowserTabView {
  id: string
  url: string
  title: string
  /** A data: address. */
  favicon?: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  /** In percent; absent at 100. */
  zoom?: number
  /** The tab has no live page now. */
  suspended?: true
  /** The agent pane whose work tab it is; `isolated`: with cookies of its own. */
  agent?: { paneId: string; isolated?: true }
}

export interface LoadError {
  /** The engine's network error; −1 for a page that crashed. */
  code: number
  description: string
  url: string
}

export interface AuthPrompt {
  /** Tells a question from the one before it, which may have had the same words. */
  id: number
  host: string
  realm: string
  proxy: boolean
  savedUser?: string
}

/** What a page shows of a browser pane. `error`, `find`, `authPrompt` and `localPrompt` are the active tab's. */
export interface BrowserPaneState {
  paneId: string
  /** The receiving window is the one that shows the pane's page. */
  owned: boolean
  profileId: string
  tabs: BrowserTabView[]
  activeTabId: string
  error: LoadError | null
  notice?: string
  /** An agent's command runs, or has just run. */
  agentBusy?: boolean
  /** The human keeps agents out until then; absent when they may work. */
  agentBlockedUntil?: number
  /** An agent waits for the human until then. */
  humanRequest?: { reason: string; until: number; tabId?: string }
  /** The next click in the page points at an element. */
  picking?: boolean
  picks?: PickView[]
  find?: { active: number; total: number }
  authPrompt?: AuthPrompt
  savePrompt?: SaveOffer
  /** The site that wants to reach this machine or its network. */
  localPrompt?: string
  /** How many saved logins suit the active tab's page; absent for none. */
  logins?: number
}

/** A still picture of the active tab, as a data: address. */
export interface BrowserPreview {
  tabId: string
  url: string
  image: string
}

export interface BrowserProfile {
  id: string
  name: string
  color?: string
  createdAt: number
  /** What the user has answered to sites that wanted to reach this machine or its network. */
  localSites?: readonly LocalSite[]
}

export interface LocalSite {
  origin: string
  allowed: boolean
}

export interface BrowserProfiles {
  profiles: BrowserProfile[]
  defaultId: string
}

export type ZoomAction = 'in' | 'out' | 'reset'
