import { type HarnessId, type HarnessSubject, harnessOf, reportsTurns } from '#shared/programs/harness'

/** The agent programs that panes were started with. */
const launched = new Map<string, HarnessId>()
/** Agent programs that reported from a shell or from a command of the user's: he started them there by hand. */
const reported = new Map<string, HarnessId>()

/** A pane's process was started, or found running: notes its agent program and answers it. */
export function setPaneHarness(paneId: string, pane: HarnessSubject | null | undefined): HarnessId | undefined {
  if (!paneId) return undefined
  reported.delete(paneId)
  const harness = harnessOf(pane)
  if (harness) launched.set(paneId, harness)
  else launched.delete(paneId)
  return harness
}

/** An agent program says that it runs in the pane. */
export function noteReported(paneId: string, harness: HarnessId): void {
  if (paneHarness(paneId) !== harness) reported.set(paneId, harness)
}

export const isHandStarted = (paneId: string): boolean => reported.has(paneId)

/** The program that the user started by hand has ended. */
export const forgetReported = (paneId: string): boolean => reported.delete(paneId)

/** The agent program of a pane that has a process. */
export const paneHarness = (paneId: string): HarnessId | undefined => reported.get(paneId) ?? launched.get(paneId)

/** The pane was started as a shell: it outlives the agent programs that run in it, and takes commands. */
export const isShellPane = (paneId: string): boolean => !launched.has(paneId)

/** Of a pane's own program nothing is known but its output. What the user has started there by hand ends with it. */
export const isUnknownProgram = (paneId: string): boolean => !reportsTurns(launched.get(paneId))
