import type { PtyExitEvent } from '#shared/programs/terminals'
import type { Launch } from './launch.ts'

export interface PaneSize {
  cols: number
  rows: number
}

/**
 * What happens to panes. Listeners run at once, and those of `input`, `pressed` and `output` delay every key: keep them short.
 */
export interface TerminalEvents {
  /** The pane's next program has another conversation than the last one, or begins a new one. */
  conversationChanged: [paneId: string]
  /** A page asked for the pane's program; the stages of the launch follow. */
  launching: [paneId: string]
  /** The launch passed all stages and went to the back-end. */
  spawned: [launch: Launch]
  /** A view of the pane has this size. */
  measured: [paneId: string, size: PaneSize]
  /** The program got its launch command: what the pane shows from now on is the program, or a shell that it has left. */
  launched: [paneId: string]
  /** A page asked for the program of a pane that has one; nothing was started. */
  alreadyRunning: [paneId: string]
  /** The pane's program outlived the last run of the application. */
  adopted: [paneId: string]
  /** The human pressed keys; the program gets them next. `typesText`: they write, send or erase. */
  input: [paneId: string, data: string, typesText: boolean]
  /** The program gets keys or a click next, from the human or from the application: they may answer what it asks. */
  pressed: [paneId: string]
  /** The human scrolls what the program shows. */
  scrolled: [paneId: string]
  /** The application itself pressed Enter in the pane. `text`: what it typed in one piece with that. */
  submitted: [paneId: string, text: string]
  /** A batch of the program's output, before any page gets it. */
  output: [paneId: string, data: string]
  /** The application ends the pane's program next, also to quit: the screen still tells what that was about to do. */
  ending: [paneId: string]
  /** The program ended. Not announced while the application quits. */
  exited: [exit: PtyExitEvent]
  /** In place of `exited` after `suspend`: the pane will go on later, or be removed; only then `exited` follows. */
  suspended: [paneId: string]
  /** The human removed the pane, and its history with it. */
  removed: [paneId: string]
  /** A removed pane's view and program are no more, and nothing comes late: what is kept by its id can go. */
  gone: [paneId: string]
  /** Resources held for the pane's program can be freed. Follows `exited`, and a launch that was refused or called off. */
  released: [paneId: string]
}
