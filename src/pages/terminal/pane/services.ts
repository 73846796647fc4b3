/** What terminals need of the page around them. */
export interface TerminalPageServices {
  /** Keeps a pane that is being restarted from sounding as if its agent had finished. */
  suppressFinishSound(paneId: string): void
}

let connected: TerminalPageServices = { suppressFinishSound() {} }

export const services = (): TerminalPageServices => connected

/** The page's root calls this before it shows a terminal. */
export function connectTerminalPage(page: TerminalPageServices): void {
  connected = page
}
