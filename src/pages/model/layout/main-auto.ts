import {
  AUTO_COUNTS,
  AUTO_DEFAULT_COUNT,
  type LayoutNode,
  type MainCanvasAutoCount,
  type Workspace,
} from '#shared/window/state'
import { mapChildren } from './split-tree.ts'

/** Times in ms by pane id. */
export type PaneTimes = Readonly<Record<string, number>>

/** A pane that the main canvas's auto mode may show. */
export interface AutoPick {
  paneId: string
  workspaceId: string
  usedAt: number
}

export const normalizeAutoCount = (value: unknown): MainCanvasAutoCount =>
  AUTO_COUNTS.find((count) => count === value) ?? AUTO_DEFAULT_COUNT

/** The panes used last, the newest first; a pane hidden after its last use is left out. */
export function recentPanes(
  workspaces: readonly Workspace[],
  poppedOut: readonly string[],
  usedAt: PaneTimes,
  hiddenAt: PaneTimes,
  count: number,
): AutoPick[] {
  return workspaces
    .filter((workspace) => !workspace.archived && !poppedOut.includes(workspace.id))
    .flatMap((workspace) =>
      workspace.panes.map(({ id }) => ({ paneId: id, workspaceId: workspace.id, usedAt: usedAt[id] ?? 0 })),
    )
    .filter((pick) => pick.usedAt > 0 && pick.usedAt > (hiddenAt[pick.paneId] ?? 0))
    .sort((a, b) => b.usedAt - a.usedAt || (a.paneId < b.paneId ? -1 : 1))
    .slice(0, Math.max(0, count))
}

/** Pane ids by workspace, the workspace used last first, in the order of each workspace's own panes. */
export function groupedOrder(picks: readonly AutoPick[], workspaces: readonly Workspace[]): string[] {
  const groups = new Map<string, AutoPick[]>()
  for (const pick of picks) groups.set(pick.workspaceId, [...(groups.get(pick.workspaceId) ?? []), pick])
  const latest = (group: readonly AutoPick[]): number => Math.max(...group.map((pick) => pick.usedAt))
  return [...groups]
    .sort(([, a], [, b]) => latest(b) - latest(a))
    .flatMap(([workspaceId, group]) => {
      const order = workspaces.find((workspace) => workspace.id === workspaceId)?.panes.map((pane) => pane.id) ?? []
      const place = (id: string): number => (order.includes(id) ? order.indexOf(id) : order.length)
      return group.map((pick) => pick.paneId).sort((a, b) => place(a) - place(b))
    })
}

/** Panes that stay keep their slots; new ones take the freed slots, next to their own workspace if they can. */
export function nextSlots(
  prev: readonly string[],
  picks: readonly AutoPick[],
  workspaces: readonly Workspace[],
): string[] {
  if (prev.length === 0) return groupedOrder(picks, workspaces)
  const owner = new Map(picks.map((pick) => [pick.paneId, pick.workspaceId]))
  const slots: (string | null)[] = prev.map((id) => (owner.has(id) ? id : null))
  const placed = new Set(slots)
  const fresh = groupedOrder(
    picks.filter((pick) => !placed.has(pick.paneId)),
    workspaces,
  )
  for (const id of fresh) {
    const isKin = (neighbour: string | null | undefined): boolean =>
      !!neighbour && owner.get(neighbour) === owner.get(id)
    const besideKin = slots.findIndex((slot, i) => slot === null && (isKin(slots[i - 1]) || isKin(slots[i + 1])))
    const hole = besideKin >= 0 ? besideKin : slots.indexOf(null)
    if (hole >= 0) slots[hole] = id
    else slots.push(id)
  }
  return slots.filter((slot) => slot !== null)
}

/** Other panes in the same places. */
function swapLeaves(tree: LayoutNode, swaps: ReadonlyMap<string, string>): LayoutNode {
  if (tree.type === 'split') return mapChildren(tree, (child) => swapLeaves(child, swaps))
  const paneId = swaps.get(tree.paneId)
  return paneId === undefined || paneId === tree.paneId ? tree : { ...tree, paneId }
}

/** While the number of slots stays, so does the tree with the sizes that the user dragged. */
export function autoLayout(
  prevSlots: readonly string[],
  prevTree: LayoutNode | null | undefined,
  slots: readonly string[],
  build: (ids: string[]) => LayoutNode | null,
): LayoutNode | null {
  if (slots.length === 0) return null
  if (!prevTree || prevSlots.length !== slots.length) return build([...slots])
  return swapLeaves(prevTree, new Map(prevSlots.map((id, i) => [id, slots[i]!])))
}

/** Only the marks of panes that exist. */
export function prunePaneMap(
  times: PaneTimes | null | undefined,
  workspaces: readonly Workspace[],
): Record<string, number> {
  const panes = new Set(workspaces.flatMap((workspace) => workspace.panes.map((pane) => pane.id)))
  return Object.fromEntries(
    Object.entries(times ?? {}).filter(([id, at]) => panes.has(id) && typeof at === 'number' && at > 0),
  )
}
