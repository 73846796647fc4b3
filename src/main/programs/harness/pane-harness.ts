import { type HarnessId, type HarnessSubject, harnessOf } from '#shared/programs/harness'

/** The agent programs of the panes that have a process. */
const harnesses = new Map<string, HarnessId>()

/** A pane's process was started, or found running: notes its agent program and answers it. */
export function setPaneHarness(paneId: string, pane: HarnessSubject | null | undefined): HarnessId | undefined {
  if (!paneId) return undefined
  const harness = harnessOf(pane)
  if (harness) harnesses.set(paneId, harness)
  else harnesses.delete(paneId)
  return harness
}

export const paneHarness = (paneId: string): HarnessId | undefined => harnesses.get(paneId)
