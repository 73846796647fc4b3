import type { PaneTimes } from '#pages/model/layout'

/** One use mark per pane in this time is enough to order the panes by their use. */
export const USE_THROTTLE_MS = 20_000
/** Marks are frequent and every save sends the whole state, so they wait for one another. */
export const USE_SAVE_MS = 3000

/** The later mark of each pane; the own map itself when nothing newer arrived. */
export function mergeLatest(own: PaneTimes, received: PaneTimes | null | undefined): PaneTimes {
  const newer = Object.entries(received ?? {}).filter(([id, at]) => typeof at === 'number' && at > (own[id] ?? 0))
  return newer.length > 0 ? { ...own, ...Object.fromEntries(newer) } : own
}

/** What a status event says about the user's work in a pane. */
export interface StatusNote {
  status: string
  event?: string
  completion?: { heuristic?: boolean }
}

/** Whether a status event shows that the pane is in use, rather than that its output fell quiet. */
export function statusMarksUse(note: StatusNote, previousStatus: string | undefined): boolean {
  if (note.event === 'Heuristic' || note.completion?.heuristic) return false
  if (note.event === 'UserPromptSubmit') return true
  return (note.status === 'waiting' || note.status === 'working') && note.status !== previousStatus
}
