import { create } from 'zustand'
import { bumpQuickAction } from '#pages/model/actions'
import { followChange, useStore } from '#pages/model/workspaces'
import type { ProgramWith } from '#shared/programs/harness'

export type PullAgent = ProgramWith<'ownKind'>

/** More panes at once are no longer told apart on a screen. */
export const AGENT_PULL_MAX = 12

/** Agents that wait for the next launch in their workspace. */
export interface PullGroup {
  id: string
  workspaceId: string
  agent: PullAgent
  count: number
  /** The button that they were pulled from: groups with one anchor show as one meter. */
  anchor: string
  top: number
  left: number
}

interface PullQueue {
  groups: readonly PullGroup[]
  pin(group: Omit<PullGroup, 'id'>): void
  removeAnchor(workspaceId: string, anchor: string): void
  clear(workspaceId: string): void
}

/** A menu that was closed and opened again has its buttons at the same place, give or take a rounding. */
const SAME_PLACE = 3

export const useAgentPullQueue = create<PullQueue>()((set) => ({
  groups: [],
  pin: (group) =>
    set(({ groups }) => {
      if (!Number.isInteger(group.count) || group.count < 1) return {}
      const there = groups.find(
        ({ workspaceId, agent, top, left }) =>
          workspaceId === group.workspaceId &&
          agent === group.agent &&
          Math.abs(top - group.top) < SAME_PLACE &&
          Math.abs(left - group.left) < SAME_PLACE,
      )
      return { groups: [...groups, { ...group, id: crypto.randomUUID(), anchor: there?.anchor ?? group.anchor }] }
    }),
  removeAnchor: (workspaceId, anchor) =>
    set(({ groups }) => ({
      groups: groups.filter((group) => group.workspaceId !== workspaceId || group.anchor !== anchor),
    })),
  clear: (workspaceId) =>
    set(({ groups }) => ({ groups: groups.filter((group) => group.workspaceId !== workspaceId) })),
}))

/** Starts agents, and with them every group that the workspace has in its queue. */
export function launchAgentBatch(workspaceId: string, agent: PullAgent, count: number): void {
  const store = useStore.getState()
  const workspace = store.workspaces.find(({ id }) => id === workspaceId)
  const valid = Number.isInteger(count) && count >= 1 && count <= AGENT_PULL_MAX
  if (!valid || !workspace?.root || workspace.archived) return
  const { groups, clear } = useAgentPullQueue.getState()
  const batch = [...groups.filter((group) => group.workspaceId === workspaceId), { agent, count }]
  clear(workspaceId)
  for (const group of batch) {
    bumpQuickAction(`add-${group.agent}`)
    for (let added = 0; added < group.count; added++) store.addPane(workspaceId, group.agent)
  }
  const total = batch.reduce((sum, group) => sum + group.count, 0)
  if (total > 1 && workspace.layoutAuto !== false && !workspace.canvasArranged) store.fitWorkspacePanes(workspaceId)
  followChange(workspaceId)
}
