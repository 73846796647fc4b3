import type { Activity } from '#pages/model/statuses'
import type { Pane, Workspace } from '#shared/window/state'

export interface ReturnItem extends Activity {
  /** The status was reached while the user was away. */
  changed: boolean
}

export interface ReturnGroup {
  workspace: Workspace
  items: ReturnItem[]
  /** Panes that report no status. */
  silent: Pane[]
}

/** In the order of their weight for the user. */
export const STANDINGS = ['waiting', 'changed', 'working', 'idle'] as const
export type Standing = (typeof STANDINGS)[number]

const standingOf = ({ status, changed }: ReturnItem): Standing => (status === 'idle' && changed ? 'changed' : status)
const rankOf = (item?: ReturnItem): number => (item ? STANDINGS.indexOf(standingOf(item)) : STANDINGS.length)
const byWeight = (a?: ReturnItem, b?: ReturnItem): number => rankOf(a) - rankOf(b) || (b?.since ?? 0) - (a?.since ?? 0)

/** `awaySince` is 0 when the user was not away. */
export function buildReturnGroups(
  workspaces: readonly Workspace[],
  activity: readonly Activity[],
  awaySince: number,
): ReturnGroup[] {
  const reporting = new Set(activity.map(({ pane }) => pane.id))
  return workspaces
    .filter(({ archived, panes }) => !archived && panes.length > 0)
    .map((workspace) => ({
      workspace,
      items: activity
        .filter((entry) => entry.workspace.id === workspace.id)
        .map((entry) => ({ ...entry, changed: awaySince > 0 && entry.since >= awaySince }))
        .sort(byWeight),
      silent: workspace.panes.filter(({ id }) => !reporting.has(id)),
    }))
    .sort((a, b) => byWeight(a.items[0], b.items[0]))
}

export function countReturn(groups: readonly ReturnGroup[]): Record<Standing, number> {
  const counts = { waiting: 0, changed: 0, working: 0, idle: 0 }
  for (const item of groups.flatMap(({ items }) => items)) counts[standingOf(item)]++
  return counts
}
