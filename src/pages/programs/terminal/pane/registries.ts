// How the rest of the page reaches the terminals that this window shows, by pane id.

export interface InputSelector {
  host: HTMLElement
  /** Selects the text of the pane's input line; false when none is on screen. */
  select(): boolean
}

export interface InputDrop {
  host: HTMLElement
  /** Pastes the text, also into what the program asks or a pane that holds its input. */
  paste(text: string): void
  /** Types the text once the program takes texts, and focuses the terminal. */
  drop(text: string): void
  /** A text was left for the pane, here or in another window. */
  takeUpLeft(): void
}

export const respawners = new Map<string, (byUser: boolean) => void>()
export const wakers = new Map<string, () => boolean>()
/** Settled once the view has found the pane's program, or has started it at its own size. */
export const attachments = new Map<string, Promise<void>>()
export const inputSelectors = new Map<string, InputSelector>()
export const inputDrops = new Map<string, InputDrop>()

/**
 * Restarts the pane's program with the pane's present options; false when this window doesn't show the pane. `byUser`: that
 * is what the user has asked for.
 */
export function respawnPane(paneId: string, { byUser = false } = {}): boolean {
  const respawn = respawners.get(paneId)
  respawn?.(byUser)
  return respawn !== undefined
}

/** Starts the program of a pane that sleeps or has ended; false when this window shows no such pane. */
export const wakeSleepingPane = (paneId: string): boolean => wakers.get(paneId)?.() ?? false

/** What "select all" means while a terminal has the focus. */
export function selectFocusedTerminalInput(): boolean {
  const focused = document.activeElement
  const selector = [...inputSelectors.values()].find(({ host }) => host.contains(focused))
  selector?.select()
  return selector !== undefined
}
