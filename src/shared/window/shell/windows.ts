/** How much smaller than its reference size a window shows its page. */
export interface PageScale {
  on: boolean
  scale: number
  /** Device pixels for each of the display's own. */
  dsf: number
}

/** Asks a page for its unsaved files: who has some adds their paths to the event's `detail`. */
export const UNSAVED_FILES_EVENT = 'yelto:unsaved-files'

/** Colours of a window's background and of its title bar's buttons, as "#rrggbb". */
export interface ChromeColors {
  color: string
  symbolColor: string
}

/** The time during which the user was not at the application. */
export interface Absence {
  since: number
  awayMs: number
}

/** A command of the control service that the main window's page carries out. */
export interface ControlInvoke {
  id: string
  cmd: string
  payload: unknown
  /** When its sender stops waiting, by the system's clock; an older main process does not tell. */
  until?: number
}
