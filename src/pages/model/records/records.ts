import type { Pane, Workspace } from '#shared/window/state'

/** Replaces one workspace; the others, and the list itself when nothing changed, stay the same objects. */
export function patchWorkspace(
  list: Workspace[],
  id: string,
  change: (workspace: Workspace) => Workspace,
): Workspace[] {
  const at = list.findIndex((workspace) => workspace.id === id)
  const workspace = list[at]
  if (!workspace) return list
  const next = change(workspace)
  return next === workspace ? list : list.with(at, next)
}

/** Replaces one pane of a workspace; the other panes stay the same objects. */
export function patchPane(workspace: Workspace, paneId: string, change: (pane: Pane) => Pane): Workspace {
  const at = workspace.panes.findIndex((pane) => pane.id === paneId)
  const pane = workspace.panes[at]
  if (!pane) return workspace
  return { ...workspace, panes: workspace.panes.with(at, change(pane)), updatedAt: Date.now() }
}

/** The pane that has the keyboard; until the user has chosen one, the last. */
export const activePaneId = ({ activePaneId, panes }: Workspace): string | undefined => activePaneId ?? panes.at(-1)?.id

const same = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

/** The previous object when the next one says the same, so that no view sees a change where there is none. */
export const reuse = <T>(previous: T, next: T): T => (same(previous, next) ? previous : next)

function reuseParts(previous: Workspace, next: Workspace): Workspace {
  if (same(previous, next)) return previous
  const known = new Map(previous.panes.map((pane) => [pane.id, pane]))
  const panes = next.panes.map((pane) => reuse(known.get(pane.id) ?? pane, pane))
  return { ...next, panes: reuseList(previous.panes, panes), layout: reuse(previous.layout, next.layout) }
}

const reuseList = <T>(previous: T[], next: T[]): T[] =>
  next.length === previous.length && next.every((item, i) => item === previous[i]) ? previous : next

/** A list from another window, with this window's own objects for unchanged entries, so that those don't re-render. */
export function reuseUnchangedWorkspaces(previous: Workspace[], next: Workspace[]): Workspace[] {
  const known = new Map(previous.map((workspace) => [workspace.id, workspace]))
  const list = next.map((workspace) => {
    const own = known.get(workspace.id)
    return own ? reuseParts(own, workspace) : workspace
  })
  return reuseList(previous, list)
}
