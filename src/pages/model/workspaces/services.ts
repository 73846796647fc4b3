import { provideFontSize } from '#pages/model/layout'
import { type AppSettings, defaults } from '#shared/settings'

/** What the store needs of the page around it. */
export interface PageServices {
  /** The settings at this moment. */
  settings(): Pick<AppSettings, 'fontSize' | 'opencodeCmd'>
  /** Keeps a pane that the user is closing from sounding as if its agent had finished. */
  suppressFinishSound(paneId: string): void
  /** Lets a pane that shows the end of its process start a new one when it comes into view again. */
  forgetExit(paneId: string): void
  /** Leaves the agent and chat modes and the settings screen, so that a workspace can be seen. */
  showCodeMode(): void
}

let connected: PageServices = {
  settings: () => defaults,
  suppressFinishSound: () => {},
  forgetExit: () => {},
  showCodeMode: () => {},
}

export const services = (): PageServices => connected

/** The page's root calls this before it loads the store. */
export function connectPageServices(page: PageServices): void {
  connected = page
}

provideFontSize(() => connected.settings().fontSize)
