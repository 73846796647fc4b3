import type { BrowserTab } from '#shared/window/state'

/** A browser pane's tabs, to be kept in the saved state. */
export interface BrowserTabs {
  paneId: string
  tabs?: BrowserTab[]
  activeIndex?: number
}

/** An agent asks for the human in a browser pane. */
export interface BrowserHumanRequest {
  paneId: string
  reason: string
  quiet?: boolean
}

/** A hotkey of the application, pressed or released while a web page had the keyboard. */
export interface BrowserPress {
  combo: string
  type: 'down' | 'up'
}
